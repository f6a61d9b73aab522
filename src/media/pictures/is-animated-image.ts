/** How much of a file `isAnimatedImage` needs. */
export const ANIMATION_SNIFF_BYTES = 65_536;

const WEBP_SEARCH_BYTES = 1_024;
const PNG_SEARCH_BYTES = 4_096;

/** Whether an image is animated, by its type and first bytes. */
export function isAnimatedImage(mime: string, bytes: Uint8Array): boolean {
  if (mime === 'image/gif') return true;
  if (mime === 'image/webp') return findChunk(bytes, ['ANIM'], 12, WEBP_SEARCH_BYTES) === 'ANIM';
  // In a still PNG, the image data comes first.
  const isPng = mime === 'image/png' || mime === 'image/apng';
  return isPng && findChunk(bytes, ['acTL', 'IDAT'], 8, PNG_SEARCH_BYTES) === 'acTL';
}

/** Which of the four-letter names comes first. */
function findChunk(bytes: Uint8Array, names: readonly string[], from: number, limit: number): string | undefined {
  const head = String.fromCharCode(...bytes.subarray(0, limit));
  for (let at = from; at + 4 < head.length + 1; at++) {
    const name = head.slice(at, at + 4);
    if (names.includes(name)) return name;
  }
  return undefined;
}
