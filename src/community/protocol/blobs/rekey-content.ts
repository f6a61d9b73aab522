// The list of blobs in rotations and deliveries of keys.
import { isTainted, parseLenientJson } from '../json/strict-json.ts';
import type { Hex64 } from '../types.ts';

/** One recipient's copy of a key. */
export interface RekeyBlob {
  readonly locator: Hex64;
  /** The base64 text of the blob, encrypted by the sender for the recipient. */
  readonly wrapped: string;
}

const MAX_BLOBS = 120;

const inOrder = ({ locator, wrapped }: RekeyBlob): RekeyBlob => ({ locator, wrapped });

export const rekeyContent = (blobs: readonly RekeyBlob[]): string => JSON.stringify(blobs.map(inOrder));

const escapedSize = (blob: RekeyBlob): number =>
  new TextEncoder().encode(JSON.stringify(JSON.stringify(inOrder(blob)))).length - 2;

const FRAME_SIZE = escapedSize({ locator: '', wrapped: '' });
const NEEDS_NO_ESCAPE = /^[\w+/=]*$/;

/** Bytes that a blob adds to the rumor's JSON, which contains the list as a string. */
export function rekeyBlobJsonSize(blob: RekeyBlob): number {
  const text = blob.locator + blob.wrapped;
  // Fast path for nearly all blobs. A large community has a thousand of them, and measuring each would block the page.
  return NEEDS_NO_ESCAPE.test(text) ? FRAME_SIZE + text.length : escapedSize(blob);
}

export function parseRekeyContent(text: string): RekeyBlob[] | undefined {
  const list = parseLenientJson(text);
  if (!Array.isArray(list) || list.length > MAX_BLOBS || !list.every(isRekeyBlob)) return undefined;
  return list.map(inOrder);
}

function isRekeyBlob(value: unknown): value is RekeyBlob {
  if (typeof value !== 'object' || value === null || Array.isArray(value) || isTainted(value)) return false;
  const { locator, wrapped } = value as Partial<RekeyBlob>;
  return typeof locator === 'string' && typeof wrapped === 'string';
}
