import { hasOwn } from '../values/own-properties';
import { adoptPageGlobal, getPageGlobal } from './page-globals';

export type MessageTable = Record<string, string>;

/**
 * Texts for the viewer, shared by all scripts of the page. The section "Texts" in `../../player/README.md` explains
 * their keys, and when the page may set its translations.
 */
const messages = /* @__PURE__ */ adoptPageGlobal<MessageTable>('zv.msgs_', () => getPageGlobal('zvcfg.msgs') ?? {});

export function setMessages(key: string, text: string): void;
export function setMessages(texts: MessageTable): void;
export function setMessages(key: string | MessageTable, text = ''): void {
  if (typeof key === 'string') messages[key] = text;
  else Object.assign(messages, key);
}

/** Returns the text for `key`, or undefined if there is none. */
export function getMessage(key: string): string | undefined {
  return hasOwn(messages, key) ? messages[key] : undefined;
}

/** Translates an English text and fills in its placeholders, which are written {$name} or $name. */
export function translateMessage(text: string, parameters: Record<string, unknown> = {}): string {
  let result = getMessage(text) ?? text;
  for (const name of Object.keys(parameters)) {
    const value = String(parameters[name]);
    const pattern = name.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
    // Passes the value by a function: `replace` would interpret dollar signs in a plain text.
    result = result.replace(new RegExp(`\\{\\$${pattern}\\}|\\$${pattern}`, 'gi'), () => value);
  }
  return result;
}

/** Writes seconds as m:ss, h:mm:ss or d:hh:mm:ss. */
export function formatTime(seconds: number): string {
  const total = Math.abs(Math.floor(seconds));
  const days = Math.floor(total / 86400);
  const hours = Math.floor(total / 3600) % 24;
  const minutes = Math.floor(total / 60) % 60;
  let text = '';
  if (days) text = `${days}:${padTwo(hours)}:${padTwo(minutes)}`;
  else if (hours) text = `${hours}:${padTwo(minutes)}`;
  else text = String(minutes);
  return `${seconds < 0 ? '-' : ''}${text}:${padTwo(total % 60)}`;
}

function padTwo(value: number): string {
  return value < 10 ? `0${value}` : String(value);
}
