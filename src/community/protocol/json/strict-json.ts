// Reads JSON of untrusted members. It sees what JSON.parse lets pass (a key given twice, half a character, endless
// nesting), and keeps integers of 64 bits exact.

import { DecimalNumber } from './decimal-number.ts';

/** Stands where a number should have been an integer and is none. */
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

/** Whether this object was given one of its keys twice; the last value is the one it has. */
export const isTainted = (value: unknown): boolean => typeof value === 'object' && value !== null && tainted.has(value);

/**
 * Integers under `bigintKeys` become big integers, other numbers there `NOT_AN_INTEGER`. The lenient reader knows no
 * such keys and tells integers from `DecimalNumber`s. Throws when the text is no JSON.
 */
export const parseStrictJson = (text: string, bigintKeys = NO_KEYS, lenient = false): unknown =>
  read(text, bigintKeys, lenient).value;

/** The object that a text holds; nothing for anything else, for a key given twice in it, and for half characters. */
export function parseStrictObject(text: string, bigintKeys = NO_KEYS): Record<string, unknown> | undefined {
  const value = readWellFormed(text, bigintKeys, false);
  if (typeof value !== 'object' || value === null || Array.isArray(value) || isTainted(value)) return undefined;
  return value as Record<string, unknown>;
}

/** Any value, objects with double keys too; nothing when the text is no JSON or holds half characters. */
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
  /** The text that a token takes from here, or nothing. */
  function take(token: RegExp): string | undefined {
    token.lastIndex = at;
    const match = token.exec(text)?.[0];
    at += match?.length ?? 0;
    return match;
  }
  /** Steps over one character between tokens, if it is the next. */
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
