import { logWarning } from '../base/logging/error-log';
import { parseQueryStringList } from '../base/net/query-strings';
import {
  isAbsent,
  type PlayerArgs,
  parseBoolArg,
  parseEnumArg,
  parseNumberArg,
  parseStringArg,
} from './argument-parsers';

/** Turns an argument's value into that of its field. `current` is what the field holds now. */
export type ArgumentRule<Value> = (value: unknown, current: Value) => Value;

/** One line of a table: the argument's name, the field that it fills, and how. */
export type ArgumentRow<Target> = {
  [Field in keyof Target]-?: readonly [argument: string, field: Field, rule: ArgumentRule<Target[Field]>];
}[keyof Target];

export type ArgumentTable<Target> = readonly ArgumentRow<Target>[];

/** Outside data can make anything fail. That is reported, and what comes next is still read. */
function attempt(read: () => void): void {
  try {
    read();
  } catch (error) {
    logWarning(error);
  }
}

/** Fills the fields that the table names, from top to bottom. An argument that can't be read leaves its field. */
export function readArguments<Target>(target: Target, args: PlayerArgs, table: ArgumentTable<Target>): void {
  for (const [argument, field, rule] of table as readonly [string, keyof Target, ArgumentRule<unknown>][]) {
    attempt(() => {
      target[field] = rule(args[argument], target[field]) as Target[keyof Target];
    });
  }
}

/** The way back: what has become of each argument. */
export function describeArguments<Target>(target: Target, table: ArgumentTable<Target>): PlayerArgs {
  const args: PlayerArgs = {};
  for (const [argument, field] of table) args[argument] = target[field];
  return args;
}

/** Reads what takes more than one argument or field. */
export type ArgumentStep<Target> = (target: Target, args: PlayerArgs) => void;

export function runSteps<Target>(target: Target, args: PlayerArgs, steps: readonly ArgumentStep<Target>[]): void {
  for (const step of steps) attempt(() => step(target, args));
}

function isEmpty(value: unknown): boolean {
  return isAbsent(value) || value === '';
}

// Rules that keep the field when the argument is absent: a default is simply the field's initial value.

export const flag = <T>(value: unknown, current: T): T | boolean => parseBoolArg(current, value);
export const number = <T>(value: unknown, current: T): T | number => parseNumberArg(current, value);
export const text = <T>(value: unknown, current: T): T | string => parseStringArg(current, value);

/** A member of a fixed set; another value gives `fallback`, else keeps the field. */
export function oneOf<M>(members: readonly M[], fallback?: M) {
  return <T>(value: unknown, current: T): T | M =>
    isAbsent(value) ? current : parseEnumArg(fallback ?? current, value, members);
}

// Rules that keep the field when the argument is absent or empty.

export const setIfGiven = <T>(value: unknown, current: T): T | boolean => (isEmpty(value) ? current : isOne(value));
export const numberIfGiven = <T>(value: unknown, current: T): T | number => (isEmpty(value) ? current : Number(value));
export const textIfGiven = <T>(value: unknown, current: T): T | string => (isEmpty(value) ? current : String(value));

/** The value unchanged, whatever its kind. */
export const asGiven = <T>(value: unknown, current: T): T => (isEmpty(value) ? current : (value as T));

/** Comma-separated pieces, each a query string of its own. */
export const list = <T>(value: unknown, current: T) => (isEmpty(value) ? current : parseQueryStringList(String(value)));

// Rules that fill the field anew on every pass: an absent argument resets it.

/** True exactly for "1". */
export const isOne = (value: unknown): boolean => parseBoolArg(false, value);
export const storedEachPass = <T>(value: unknown): T => value as T;
export const textOrNull = (value: unknown): string | null => (isEmpty(value) ? null : String(value));

export function textEachPass(defaultValue: string) {
  return (value: unknown): string => parseStringArg(defaultValue, value);
}
