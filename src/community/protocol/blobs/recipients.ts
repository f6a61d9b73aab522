// Finds out who was handed a key. Each copy is labelled with a pseudonym that has to be computed per member and key. In
// a large community that takes seconds, so the results are cached.
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Epoch, Hex64 } from '../types.ts';
import { recipientLocator } from './key-blobs.ts';

/** The copies of one key that a member has handed out. */
export interface HandedKey {
  readonly sender: Pubkey;
  readonly scopeHex: Hex64;
  readonly epoch: Epoch;
  readonly blobs: readonly { readonly locator: Hex64 }[];
}

/**
 * Hex characters of a locator that are compared: enough to be unique, and few enough for an exact JavaScript number.
 */
const TELLING_CHARS = 13;
const KEPT_KEYS = 256;
const KEPT_MEMBERS = 100_000;

/** Each member's index in the arrays below. */
const places = new Map<Pubkey, number>();
/** By key, each member's locator as a number, or 0 if it hasn't been computed yet. */
const numbers = new BoundedMap<string, Float64Array>(KEPT_KEYS);

const numberOf = (locator: Hex64): number => Number.parseInt(locator.slice(0, TELLING_CHARS), 16) + 1;
const nameOf = ({ epoch, scopeHex, sender }: HandedKey): string => `${sender}${scopeHex}${epoch}`;

/** Returns a test for whether a member received any of these keys. */
export function recipientsOf(handed: readonly HandedKey[]): (member: Pubkey) => boolean {
  const groups = new Map<string, { readonly key: HandedKey; readonly found: Set<number> }>();
  for (const key of handed) {
    const group = groups.get(nameOf(key)) ?? { key, found: new Set() };
    groups.set(nameOf(key), group);
    for (const { locator } of key.blobs) group.found.add(numberOf(locator));
  }
  return (member) => [...groups].some(([name, { found, key }]) => found.has(memberNumber(name, key, member)));
}

function memberNumber(name: string, { epoch, scopeHex, sender }: HandedKey, member: Pubkey): number {
  if (places.size >= KEPT_MEMBERS && !places.has(member)) {
    places.clear();
    numbers.clear();
  }
  const place = places.get(member) ?? places.size;
  places.set(member, place);
  let known = numbers.get(name);
  if (!known || place >= known.length) {
    const longer = new Float64Array(Math.max(1_024, 2 * place));
    if (known) longer.set(known);
    numbers.set(name, (known = longer));
  }
  known[place] ||= numberOf(recipientLocator(sender, member, scopeHex, epoch));
  return known[place];
}
