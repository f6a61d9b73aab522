const NAME_MAX_BYTES = 64;

/** Truncates a name for storage: at most 64 bytes of UTF-8, without splitting a character. */
export function truncateName(text: string): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(NAME_MAX_BYTES)).read);
}
