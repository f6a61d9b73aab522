// Parses untrusted JSON. Detects what JSON.parse accepts (duplicate keys, lone surrogates, unlimited nesting), and
// keeps 64-bit integers exact.

import { DecimalNumber } from './decimal-number.ts';

/** Returned for numbers that should have been integers but aren't. */
export const NOT_AN_INTEGER: unique symbol = Symbol('not an integer');

export const MAX_DEPTH = 127;
const NO_KEYS: ReadonlySet<string> = new Set();

const SPACE = /[ \t\n\r]*/y;
// oxlint-disable-next-line no-control-regex -- JSON forbids them unescaped
const STRING = /"[^"\\\u0000-\u001f]*(?:\\(?:["\\/bfnrt]|u[\da-fA-F]{4})[^"\\\u0000-\u001f]*)*"/y;
const NUMBER = /-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?/y;
const WORD = /true|false|null/y;
const INTEGER = /^(?!-0$)-?\d+$/;

const tainted = new WeakSet<object>();

/** Whether this object had duplicate keys. Its value is the last one. */
export const isTainted = (value: unknown): boolean => typeof value === 'object' && value !== null && tainted.has(value);

/**
 * Returns integers under `bigintKeys` as bigints, and other numbers there as `NOT_AN_INTEGER`. The lenient mode has no
 * such keys and returns non-integers as `DecimalNumber`s. Throws on invalid JSON.
 */
export const parseStrictJson = (text: string, bigintKeys = NO_KEYS, lenient = false): unknown =>
  read(text, bigintKeys, lenient).value;

/** Parses an object. `undefined` for anything else, for duplicate keys at its top level, and for lone surrogates. */
export function parseStrictObject(text: string, bigintKeys = NO_KEYS): Record<string, unknown> | undefined {
  const value = readWellFormed(text, bigintKeys, false);
  if (typeof value !== 'object' || value === null || Array.isArray(value) || isTainted(value)) return undefined;
  return value as Record<string, unknown>;
}

/** Parses any value, including objects with duplicate keys. `undefined` for invalid JSON and lone surrogates. */
export const parseLenientJson = (text: string): unknown => readWellFormed(text, NO_KEYS, true);

export function parseStringArray(text: string): string[] | undefined {
  try {
    const value: unknown = JSON.parse(text);
    const isText = (item: unknown): item is string => typeof item === 'string' && item.isWellFormed();
    return Array.isArray(value) && value.every(isText) ? value : undefined;
  } catch {
    return undefined;
  }
}

export const boundedBigInt = (value: unknown, max: bigint): bigint | undefined =>
  typeof value === 'bigint' && value >= 0n && value <= max ? value : undefined;

function readWellFormed(text: string, bigintKeys: ReadonlySet<string>, lenient: boolean): unknown {
  try {
    const { value, isWellFormed } = read(text, bigintKeys, lenient);
    return isWellFormed ? value : undefined;
  } catch {
    return undefined;
  }
}

function read(text: string, bigintKeys: ReadonlySet<string>, lenient: boolean) {
  let at = 0;
  let isWellFormed = true;

  const fail = (): never => {
    throw new SyntaxError(`bad JSON at ${at}`);
  };
  /** Consumes a token at the current position; `undefined` if it doesn't match. */
  function take(token: RegExp): string | undefined {
    token.lastIndex = at;
    const match = token.exec(text)?.[0];
    at += match?.length ?? 0;
    return match;
  }
  /** Skips white space, and this character if it comes next. */
  function skip(char: string): boolean {
    take(SPACE);
    if (text[at] !== char) return false;
    at++;
    return true;
  }

  function readString(): string {
    const value = JSON.parse(take(STRING) ?? fail()) as string;
    isWellFormed &&= value.isWellFormed();
    return value;
  }

  function readNumber(key: string | undefined): unknown {
    const digits = take(NUMBER) ?? fail();
    const isInteger = INTEGER.test(digits);
    if (lenient) return isInteger ? Number(digits) : new DecimalNumber(Number(digits));
    if (key === undefined || !bigintKeys.has(key)) return Number(digits);
    return isInteger ? BigInt(digits) : NOT_AN_INTEGER;
  }

  function readArray(depth: number): unknown[] {
    const items: unknown[] = [];
    if (skip(']')) return items;
    do items.push(readValue(depth + 1));
    while (skip(','));
    return skip(']') ? items : fail();
  }

  function readObject(depth: number): Record<string, unknown> {
    const members = new Map<string, unknown>();
    let hasDoubleKey = false;
    if (!skip('}')) {
      do {
        take(SPACE);
        const key = readString();
        if (!skip(':')) fail();
        hasDoubleKey ||= members.has(key);
        members.set(key, readValue(depth + 1, key));
      } while (skip(','));
      if (!skip('}')) fail();
    }
    const object: Record<string, unknown> = Object.fromEntries(members);
    if (hasDoubleKey) tainted.add(object);
    return object;
  }

  function readValue(depth: number, key?: string): unknown {
    take(SPACE);
    const first = text[at];
    if (first === '"') return readString();
    if (first === '{' || first === '[') {
      if (depth >= MAX_DEPTH) fail();
      at++;
      return first === '{' ? readObject(depth) : readArray(depth);
    }
    const word = take(WORD);
    return word === undefined ? readNumber(key) : (JSON.parse(word) as boolean | null);
  }

  const value = readValue(0);
  take(SPACE);
  if (at < text.length) fail();
  return { value, isWellFormed };
}
