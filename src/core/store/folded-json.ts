// The text form of derived values: JSON that also supports big integers, bytes, maps and sets.
import { bytesToHex } from '@noble/hashes/utils.js';

/** Marks an object that represents a value unknown to JSON. */
const TAG = '__t';

export function encodeFolded(value: unknown): string {
  return JSON.stringify(value, replaceTagged) ?? 'null';
}

/** `undefined` when any part of the text is invalid. */
export function parseFoldedJson(text: string): unknown {
  try {
    return revive(JSON.parse(text));
  } catch {
    return undefined;
  }
}

function replaceTagged(_key: string, value: unknown): unknown {
  if (typeof value === 'bigint') return tagged('bigint', value.toString());
  if (typeof value !== 'object' || value === null) return value;
  if (value instanceof Uint8Array) return tagged('u8', bytesToHex(value));
  if (value instanceof Map) return tagged('map', [...value]);
  if (value instanceof Set) return tagged('set', [...value]);
  // Other people's content may have a field with the tag's name. Encoded as entries, it can't be mistaken for one of
  // ours.
  if (Object.hasOwn(value, TAG))
    return tagged(
      'object',
      Object.entries(value).filter(([, member]) => member !== undefined),
    );
  return value;
}

const tagged = (type: string, v: unknown) => ({ [TAG]: type, v });

/** Children first. Changes the tree in place, since it comes fresh from the parser. */
function revive(node: unknown): unknown {
  if (typeof node !== 'object' || node === null) return node;
  const members = node as Record<string, unknown>;
  for (const key of Object.keys(members)) {
    const member = members[key];
    if (typeof member === 'object' && member !== null) members[key] = revive(member);
  }
  if (!Object.hasOwn(members, TAG)) return node;
  switch (members[TAG]) {
    case 'bigint':
      return BigInt(members.v as string);
    case 'u8':
      return lenientHexToBytes(members.v as string);
    case 'map':
      return new Map(members.v as [unknown, unknown][]);
    case 'set':
      return new Set(members.v as unknown[]);
    case 'object':
      return Object.fromEntries(members.v as [string, unknown][]);
    default:
      return node;
  }
}

/** Two digits per byte. Anything that isn't a digit counts as 0, and an odd last digit is left out. */
function lenientHexToBytes(hex: string): Uint8Array {
  const bytes = new Uint8Array(hex.length >> 1);
  for (let i = 0; i < bytes.length; i++) {
    bytes[i] = (hexDigit(hex.charCodeAt(i * 2)) << 4) | hexDigit(hex.charCodeAt(i * 2 + 1));
  }
  return bytes;
}

function hexDigit(code: number): number {
  if (code >= 48 && code <= 57) return code - 48;
  const letter = (code | 32) - 87;
  return letter >= 10 && letter <= 15 ? letter : 0;
}
