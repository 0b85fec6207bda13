import { clamp } from '../../base/values/geometry';
import { isKeyHeld, KeyCode } from './key-codes';

export enum FocusOutcome {
  /** The focused element doesn't use the key, so the player may. */
  None = 0,
  /** The focused element handles the key with its own listener. */
  Left = 1,
  /** The browser handles the key: it presses the button or follows the link. */
  Native = 2,
  /** `applyFocusKey` has handled the key: it moved the focus, or clicked the element. */
  Handled = 3,
}

interface FocusRule {
  readonly keyCodes: readonly KeyCode[];
  readonly matches: (element: Element, role: string) => boolean;
  readonly outcome: FocusOutcome;
  /** Handles the key. Only called if no modifier is pressed and no other listener has used the key. */
  readonly run?: (element: HTMLElement, keyCode: KeyCode) => void;
}

const getRole = (element: Element) => element.getAttribute('role') ?? '';

const activationKeys = [KeyCode.Space, KeyCode.Enter];

const isRow = (_: Element, role: string) => role === 'option' || role.startsWith('menuitem');

/** By how many rows each key moves the focus in a menu. */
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

/** Returns whether a menu uses this key, so that the player mustn't. */
export const isMenuKey = (keyCode: KeyCode): boolean =>
  rowSteps.has(keyCode) || keyCode === KeyCode.Left || keyCode === KeyCode.Right;

/**
 * Lets the focused element use the key. Only some elements use keys, such as the rows of a menu, or elements that only
 * look like buttons.
 */
export function applyFocusKey(keyCode: number, element: HTMLElement, mayRun: boolean): FocusOutcome {
  const role = getRole(element);
  const rule = focusRules.find(
    ({ keyCodes, matches, run }) => keyCodes.includes(keyCode) && (mayRun || !run) && matches(element, role),
  );
  // Ignores the repeated events of a key that is held down: it must press only once. Leaves the space bar alone on real
  // buttons, where browsers press only once by themselves, and in text fields, where it must go on writing.
  const isPress = rule && activationKeys.includes(keyCode) && (rule.run || keyCode === KeyCode.Enter);
  if (isPress && isKeyHeld()) return FocusOutcome.Handled;
  rule?.run?.(element, keyCode);
  return rule?.outcome ?? FocusOutcome.None;
}

/**
 * Returns the visible rows of the menu to which the element belongs. The element may be a row, or a button in the
 * menu's header.
 */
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
