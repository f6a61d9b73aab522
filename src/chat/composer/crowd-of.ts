import { fnv1a32 } from '#src/core/fnv1a.ts';

/** Several parts of a page use the same list of thousands of members, and again with each key press. */
const crowds = new WeakMap<readonly string[], string>();

/** Enough hex characters to tell people apart. */
const TELLING_CHARS = 12;

/** A short hash of a list of people, for query keys. The query cache compares whole keys on each render. */
export function crowdOf(pubkeys: readonly string[]): string {
  const crowd =
    crowds.get(pubkeys) ??
    `${pubkeys.length}:${fnv1a32(pubkeys.map((pubkey) => pubkey.slice(0, TELLING_CHARS)).join(''))}`;
  crowds.set(pubkeys, crowd);
  return crowd;
}
