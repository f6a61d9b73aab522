import { utf8ToBytes } from '@noble/hashes/utils.js';

/** Truncates the text to at most `max` bytes of UTF-8, without splitting a character. */
export function clipToBytes(text: string, max: number): string {
  const bytes = utf8ToBytes(text);
  if (bytes.length <= max) return text;
  let end = max;
  while ((bytes[end]! & 0b1100_0000) === 0b1000_0000) end--;
  return new TextDecoder().decode(bytes.subarray(0, end));
}
