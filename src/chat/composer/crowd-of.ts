import { fnv1a32 } from '#src/core/fnv1a.ts';

/** Several parts of a page ask for the same thousands of members, and again with each letter typed. */
const crowds = new WeakMap<readonly string[], string>();

/** Stands for many people in a key of the query cache, which compares whole keys at each render. */
export function crowdOf(pubkeys: readonly string[]): string {
  const crowd = crowds.get(pubkeys) ?? `${pubkeys.length}:${fnv1a32(pubkeys.join())}`;
  crowds.set(pubkeys, crowd);
  return crowd;
}
