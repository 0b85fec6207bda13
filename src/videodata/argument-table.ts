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

/** Computes a field's new value from its argument. `current` is the field's present value. */
export type ArgumentRule<Value> = (value: unknown, current: Value) => Value;

/** One line of a table: the argument's name, the field that it fills, and the rule that computes the value. */
export type ArgumentRow<Target> = {
  [Field in keyof Target]-?: readonly [argument: string, field: Field, rule: ArgumentRule<Target[Field]>];
}[keyof Target];

export type ArgumentTable<Target> = readonly ArgumentRow<Target>[];

/** Runs `read`, and logs its exception, if any: after a damaged argument, all other arguments must still be read. */
function attempt(read: () => void): void {
  try {
    read();
  } catch (error) {
    logWarning(error);
  }
}

/**
 * Fills the fields that the table names, from top to bottom. If an argument can't be read, its field stays unchanged.
 */
export function readArguments<Target>(target: Target, args: PlayerArgs, table: ArgumentTable<Target>): void {
  for (const [argument, field, rule] of table as readonly [string, keyof Target, ArgumentRule<unknown>][]) {
    attempt(() => {
      target[field] = rule(args[argument], target[field]) as Target[keyof Target];
    });
  }
}

/** The reverse of `readArguments`: returns the fields' present values under the names of their arguments. */
export function describeArguments<Target>(target: Target, table: ArgumentTable<Target>): PlayerArgs {
  const args: PlayerArgs = {};
  for (const [argument, field] of table) args[argument] = target[field];
  return args;
}

/** Reads values that depend on several arguments, or fill several fields. */
export type ArgumentStep<Target> = (target: Target, args: PlayerArgs) => void;

export function runSteps<Target>(target: Target, args: PlayerArgs, steps: readonly ArgumentStep<Target>[]): void {
  for (const step of steps) attempt(() => step(target, args));
}

function isEmpty(value: unknown): boolean {
  return isAbsent(value) || value === '';
}

// These rules keep the field's value if the argument is absent.

export const flag = <T>(value: unknown, current: T): T | boolean => parseBoolArg(current, value);
export const number = <T>(value: unknown, current: T): T | number => parseNumberArg(current, value);
export const text = <T>(value: unknown, current: T): T | string => parseStringArg(current, value);

/**
 * Makes a rule that accepts only the given members. Any other value gives `fallback` or, if there is none, keeps the
 * field.
 */
export function oneOf<M>(members: readonly M[], fallback?: M) {
  return <T>(value: unknown, current: T): T | M =>
    isAbsent(value) ? current : parseEnumArg(fallback ?? current, value, members);
}

// These rules keep the field's value if the argument is absent or empty.

export const setIfGiven = <T>(value: unknown, current: T): T | boolean => (isEmpty(value) ? current : isOne(value));
export const numberIfGiven = <T>(value: unknown, current: T): T | number => (isEmpty(value) ? current : Number(value));
export const textIfGiven = <T>(value: unknown, current: T): T | string => (isEmpty(value) ? current : String(value));

/** Stores the argument as it is, of whatever type. */
export const asGiven = <T>(value: unknown, current: T): T => (isEmpty(value) ? current : (value as T));

/** Reads a list of query strings, separated by commas. */
export const list = <T>(value: unknown, current: T) => (isEmpty(value) ? current : parseQueryStringList(String(value)));

// These rules set the field each time that arguments are read. If the argument is absent, they reset the field.

/** True for the text "1" and the number 1. */
export const isOne = (value: unknown): boolean => parseBoolArg(false, value);
export const storedEachPass = <T>(value: unknown): T => value as T;
export const textOrNull = (value: unknown): string | null => (isEmpty(value) ? null : String(value));

export function textEachPass(defaultValue: string) {
  return (value: unknown): string => parseStringArg(defaultValue, value);
}
