const NAME_MAX_BYTES = 64;

/** A name as it is kept: at most 64 bytes of UTF-8, cut between characters. */
export function truncateName(text: string): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(NAME_MAX_BYTES)).read);
}
