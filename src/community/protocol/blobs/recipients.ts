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

/** Hex characters of a locator that are compared first: few enough for an exact JavaScript number. */
const TELLING_CHARS = 13;
const KEPT_KEYS = 256;
const KEPT_MEMBERS = 100_000;

interface KnownLocators {
  /** By place, each member's locator as a number, or 0 if it hasn't been computed yet. */
  numbers: Float64Array;
  /** The recipients found so far, by their locator. */
  readonly recipients: Map<Hex64, Pubkey>;
}

/** Each member's index in the arrays. */
const places = new Map<Pubkey, number>();
/** By key. */
const known = new BoundedMap<string, KnownLocators>(KEPT_KEYS);

const numberOf = (locator: Hex64): number => Number.parseInt(locator.slice(0, TELLING_CHARS), 16) + 1;
const nameOf = ({ epoch, scopeHex, sender }: HandedKey): string => `${sender}${scopeHex}${epoch}`;

interface KeyGroup {
  readonly key: HandedKey;
  readonly recipients: Set<Pubkey>;
  /** The locators of all other copies. */
  readonly unassigned: Set<Hex64>;
  /** The same as numbers. Somebody can create an account that has the same number as a recipient. */
  readonly numbers: Set<number>;
}

/**
 * Returns a test for whether a member received any of these keys. Ask about likely recipients first: when all are found,
 * nothing has to be computed for thousands of others.
 */
export function recipientsOf(handed: readonly HandedKey[]): (member: Pubkey) => boolean {
  const groups = new Map<string, KeyGroup>();
  for (const key of handed) {
    const name = nameOf(key);
    const group = groups.get(name) ?? { key, recipients: new Set(), unassigned: new Set(), numbers: new Set() };
    groups.set(name, group);
    for (const blob of key.blobs) {
      const locator = blob.locator.toLowerCase();
      const recipient = known.get(name)?.recipients.get(locator);
      if (recipient) group.recipients.add(recipient);
      else group.unassigned.add(locator);
      group.numbers.add(numberOf(locator));
    }
  }
  const named = [...groups];
  // Asks all groups, so that each copy finds its recipient.
  return (member) => named.filter(([name, group]) => hasReceived(member, name, group)).length > 0;
}

function hasReceived(member: Pubkey, name: string, { key, numbers, recipients, unassigned }: KeyGroup): boolean {
  if (recipients.has(member)) return true;
  if (unassigned.size === 0) return false;
  const locators = locatorsOf(name, member);
  const place = places.get(member)!;
  const computeLocator = () => recipientLocator(key.sender, member, key.scopeHex, key.epoch);
  if (!numbers.has((locators.numbers[place] ||= numberOf(computeLocator())))) return false;
  const locator = computeLocator();
  if (!unassigned.delete(locator)) return false;
  locators.recipients.set(locator, member);
  recipients.add(member);
  return true;
}

/** Also makes room for the member. */
function locatorsOf(name: string, member: Pubkey): KnownLocators {
  if (places.size >= KEPT_MEMBERS && !places.has(member)) {
    places.clear();
    known.clear();
  }
  const place = places.get(member) ?? places.size;
  places.set(member, place);
  const locators = known.recall(name, () => ({ numbers: new Float64Array(1_024), recipients: new Map() }));
  if (place >= locators.numbers.length) {
    const longer = new Float64Array(2 * place);
    longer.set(locators.numbers);
    locators.numbers = longer;
  }
  return locators;
}
