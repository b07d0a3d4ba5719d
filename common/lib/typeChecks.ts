/*
 * Builds type guards for stored values from smaller ones, which nest to match the shape of a type.
 * A guard only answers yes or no and converts nothing.
 */
import { isJsonObject } from "./json.js";

/** Checks completely whether a stored value has a type. */
export type Check<T> = (value: unknown) => value is T;

/**
 * NaN passes too.
 */
export const isNumber: Check<number> = (value) => typeof value === "number";
export const isFlag: Check<boolean> = (value) => typeof value === "boolean";

export function objectOf<T extends object>(
  members: {
    /**
     * Even an optional member needs a check here, usually through `optional`, or the call doesn't
     * compile.
     */
    [Name in keyof T]-?: Check<T[Name]>;
  },
): Check<T> {
  // Members without a check are ignored, so an object with extra ones passes.
  const checks = Object.entries<Check<unknown>>(members);
  return (value): value is T =>
    isJsonObject(value) && checks.every(([name, isRight]) => isRight(value[name]));
}

export function listOf<T>(isEntry: Check<T>): Check<readonly T[]> {
  // An empty list passes.
  return (value): value is readonly T[] => Array.isArray(value) && value.every(isEntry);
}

export function oneOf<T extends string>(...known: readonly T[]): Check<T> {
  return (value): value is T => known.some((one) => one === value);
}

export function either<T, U>(isOne: Check<T>, isOther: Check<U>): Check<T | U> {
  return (value): value is T | U => isOne(value) || isOther(value);
}

export function optional<T>(isRight: Check<T>): Check<T | undefined> {
  return either(isRight, (value): value is undefined => value === undefined);
}
