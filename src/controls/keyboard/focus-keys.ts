import { KeyCode } from './key-codes';

export enum FocusOutcome {
  /** The key means nothing to the element that has the focus. */
  None = 0,
  /** The element will use the key itself, or leave it. */
  Left = 1,
  /** The browser activates the element. */
  Native = 2,
  /** The focus moved, or the element was clicked. */
  Handled = 3,
}

interface FocusRule {
  readonly keyCodes: readonly KeyCode[];
  readonly matches: (element: Element, role: string) => boolean;
  readonly outcome: FocusOutcome;
  /** Only for keys without modifiers that nobody has used yet. */
  readonly run?: (element: HTMLElement) => void;
}

const activationKeys = [KeyCode.Space, KeyCode.Enter];

const isRow = (_: Element, role: string) => role === 'option' || role.startsWith('menuitem');

const focusRules: readonly FocusRule[] = [
  {
    keyCodes: activationKeys,
    matches: ({ tagName }) => tagName === 'BUTTON' || tagName === 'INPUT',
    outcome: FocusOutcome.Native,
  },
  {
    keyCodes: activationKeys,
    matches: (element, role) => role === 'button' || isRow(element, role),
    outcome: FocusOutcome.Handled,
    run: (element) => element.click(),
  },
  { keyCodes: activationKeys, matches: ({ tagName }) => tagName === 'A', outcome: FocusOutcome.Native },
  {
    keyCodes: [KeyCode.Left, KeyCode.Right, KeyCode.Up, KeyCode.Down, KeyCode.Home, KeyCode.End],
    matches: (_, role) => role === 'slider',
    outcome: FocusOutcome.Left,
  },
  {
    keyCodes: [KeyCode.Up],
    matches: isRow,
    outcome: FocusOutcome.Handled,
    run: (element) => focusNextRow(element, 'previousElementSibling'),
  },
  {
    keyCodes: [KeyCode.Down],
    matches: isRow,
    outcome: FocusOutcome.Handled,
    run: (element) => focusNextRow(element, 'nextElementSibling'),
  },
];

/** What a key does to the element that has the focus: rows of menus and elements that only look like buttons. */
export function applyFocusKey(keyCode: number, element: HTMLElement, mayRun: boolean): FocusOutcome {
  const role = element.getAttribute('role') ?? '';
  const rule = focusRules.find(
    ({ keyCodes, matches, run }) => keyCodes.includes(keyCode) && (mayRun || !run) && matches(element, role),
  );
  rule?.run?.(element);
  return rule?.outcome ?? FocusOutcome.None;
}

/** Passes hidden rows and texts between the rows. */
function focusNextRow(element: HTMLElement, direction: 'nextElementSibling' | 'previousElementSibling'): void {
  let next = element[direction] as HTMLElement | null;
  while (next && !(isRow(next, next.getAttribute('role') ?? '') && next.offsetParent)) {
    next = next[direction] as HTMLElement | null;
  }
  next?.focus();
}
