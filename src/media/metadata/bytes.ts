// Helpers for all readers of media files.

export type Bytes = Uint8Array<ArrayBuffer>;

/** One character per byte. Shorter if the bytes end earlier. */
export const textAt = (bytes: Uint8Array, start: number, length: number): string =>
  String.fromCharCode(...bytes.subarray(start, start + length));

export const viewOf = (bytes: Uint8Array): DataView => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

export const textBytes = (text: string): Bytes => Uint8Array.from(text, (character) => character.charCodeAt(0));

/** `words`: names of boxes or chunks, separated by spaces. */
export const wordSet = (words: string): ReadonlySet<string> => new Set(words.split(' '));

/** Can join many thousands of pieces, as animations have them. */
export function joinBytes(pieces: readonly Uint8Array[]): Bytes {
  const joined = new Uint8Array(pieces.reduce((length, piece) => length + piece.length, 0));
  let at = 0;
  for (const piece of pieces) {
    joined.set(piece, at);
    at += piece.length;
  }
  return joined;
}

export function sameBytes(first: Uint8Array, second: Uint8Array): boolean {
  if (first.length !== second.length) return false;
  for (let at = 0; at < first.length; at++) if (first[at] !== second[at]) return false;
  return true;
}

/**
 * Returns `broken` if the reader throws a `RangeError`. `DataView` throws one for positions outside the file, and
 * readers do so for inconsistent structures.
 */
export function readSafely<Result, Broken>(read: () => Result, broken: Broken): Result | Broken {
  try {
    return read();
  } catch (error) {
    if (error instanceof RangeError) return broken;
    throw error;
  }
}
