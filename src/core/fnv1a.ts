/** 32-bit FNV-1a over UTF-16 code units: a fast hash for distributing texts, not a cryptographic one. */
export function fnv1a32(text: string): number {
  let hash = 2_166_136_261;
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16_777_619);
  }
  return hash >>> 0;
}
