import { clamp } from '../../base/values/geometry';
import { isKeyHeld, KeyCode } from './key-codes';

export enum FocusOutcome {
  /** The key means nothing to the element that has the focus. */
  None = 0,
  /** The key is left to the element, which may use it. */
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
  /** Runs only for keys without modifiers that no other listener has used. */
  readonly run?: (element: HTMLElement, keyCode: KeyCode) => void;
}

const getRole = (element: Element) => element.getAttribute('role') ?? '';

const activationKeys = [KeyCode.Space, KeyCode.Enter];

const isRow = (_: Element, role: string) => role === 'option' || role.startsWith('menuitem');

/** How far each key goes in a list of rows. */
const rowSteps: ReadonlyMap<KeyCode, number> = new Map([
  [KeyCode.Up, -1],
  [KeyCode.Down, 1],
  [KeyCode.PageUp, -5],
  [KeyCode.PageDown, 5],
  [KeyCode.Home, Number.NEGATIVE_INFINITY],
  [KeyCode.End, Number.POSITIVE_INFINITY],
]);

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
    keyCodes: Array.from(rowSteps.keys()),
    matches: (element) => listRows(element).length > 0,
    outcome: FocusOutcome.Handled,
    run: focusOtherRow,
  },
];

/** Whether an open menu keeps this key from the player. */
export const isMenuKey = (keyCode: KeyCode): boolean =>
  rowSteps.has(keyCode) || keyCode === KeyCode.Left || keyCode === KeyCode.Right;

/** Applies a key to the element that has the focus: a row of a menu, or an element that only looks like a button. */
export function applyFocusKey(keyCode: number, element: HTMLElement, mayRun: boolean): FocusOutcome {
  const role = getRole(element);
  const rule = focusRules.find(
    ({ keyCodes, matches, run }) => keyCodes.includes(keyCode) && (mayRun || !run) && matches(element, role),
  );
  // A key that is held down must press only once. For the space bar, browsers do that themselves, and in text fields it
  // must go on writing.
  const isPress = rule && activationKeys.includes(keyCode) && (rule.run || keyCode === KeyCode.Enter);
  if (isPress && isKeyHeld()) return FocusOutcome.Handled;
  rule?.run?.(element, keyCode);
  return rule?.outcome ?? FocusOutcome.None;
}

/** Returns the visible rows of the element's list. The element may be a row, or a button in the header of a menu. */
function listRows(element: Element): HTMLElement[] {
  const list = isRow(element, getRole(element))
    ? element.parentElement
    : element.closest('.zvp-panel, [role="dialog"]')?.querySelector('[role="menu"]');
  const children = Array.from(list?.children ?? []) as HTMLElement[];
  return children.filter((child) => isRow(child, getRole(child)) && child.offsetParent);
}

function focusOtherRow(element: HTMLElement, keyCode: KeyCode): void {
  const rows = listRows(element);
  rows[clamp(rows.indexOf(element) + rowSteps.get(keyCode)!, 0, rows.length - 1)].focus();
}
