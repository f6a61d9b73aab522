// Whether somebody was handed a key shows by a name that has to be computed for each member and each key. In a large
// community that takes seconds, so it is done once.
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Epoch, Hex64 } from '../types.ts';
import { recipientLocator } from './key-blobs.ts';

/** Copies of one key, as somebody has handed them out. */
export interface HandedKey {
  readonly sender: Pubkey;
  readonly scopeHex: Hex64;
  readonly epoch: Epoch;
  readonly blobs: readonly { readonly locator: Hex64 }[];
}

/** No two names have these in common, and as numbers they take little room. */
const TELLING_CHARS = 13;
const KEPT_KEYS = 256;
const KEPT_MEMBERS = 100_000;

/** Where a member stands in the lists below. */
const places = new Map<Pubkey, number>();
/** By key, the number of each member's name; 0 for those that nobody has asked for. */
const numbers = new BoundedMap<string, Float64Array>(KEPT_KEYS);

const numberOf = (locator: Hex64): number => Number.parseInt(locator.slice(0, TELLING_CHARS), 16) + 1;
const nameOf = ({ epoch, scopeHex, sender }: HandedKey): string => `${sender}${scopeHex}${epoch}`;

/** Whether a member is among those who got one of these. */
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
