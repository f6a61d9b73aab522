// Any user can take another user's name. If two have the same name, both are shown with the end of their public key.
import { BoundedMap } from '../bounded-map.ts';
import type { EventStore } from '../contracts/store.ts';
import { registerExitReset } from '../exit-resets.ts';
import { readAsLatin } from '../lookalike-letters.ts';
import { mapInSlices } from '../relay/in-slices.ts';
import { type AuthorProfile, parseAuthorEvent } from './author-profile.ts';
import { type DisambiguateName, noteNamesakes, type PlaceStaff } from './distinct-name.ts';
import { visibleName } from './visible-name.ts';

const MAX_PROFILES = 5_000;
const ID_DIGITS = 4;
const SHOWN_ID = /\s*#\s*[0-9a-f]{4,64}$/i;

/** Some letters look like an apostrophe, a dot or an exclamation mark. */
const NO_LETTERS = /[^\p{L}\p{N}]|[\p{Lm}\ua78c\ua78f\u01c3]/gu;

/** Public keys by normalised name. */
const people = new Map<string, Set<string>>();
/** Normalised names by public key. */
const names = new Map<string, string>();
const skeletons = new BoundedMap<string, string>(5_000);
const nicknameSkeletons = new WeakMap<ReadonlyMap<string, string>, ReadonlyMap<string, readonly string[]>>();

/** Records a user's name from their profile. */
export function noteAuthorName(pubkey: string, profile: Pick<AuthorProfile, 'metadata'>): void {
  if (learnAuthorName(pubkey, profile)) noteNamesakes();
}

/** Like `noteAuthorName`, for many users: if any call returns true, call `noteNamesakes` once at the end. */
export function learnAuthorName(pubkey: string, { metadata }: Pick<AuthorProfile, 'metadata'>): boolean {
  const skeleton = skeletonOf(visibleName(metadata?.name ?? '') || visibleName(metadata?.display_name ?? ''));
  const before = names.get(pubkey) ?? '';
  if (before === skeleton) return false;
  if (names.size === 0) registerExitReset('namesakes', forgetNames);
  names.set(pubkey, skeleton);
  people.get(before)?.delete(pubkey);
  const namesakes = people.get(skeleton) ?? new Set();
  if (skeleton) people.set(skeleton, namesakes.add(pubkey));
  return namesakes.size > 1 || (people.get(before)?.size ?? 0) > 0;
}

/** Adds the names of users that are only in the device database. Returns true if any of them is shared. */
export async function learnStoredNames(store: Pick<EventStore, 'query'>): Promise<boolean> {
  const profiles = await store.query([{ kinds: [0], limit: MAX_PROFILES }]);
  const areShared = await mapInSlices(
    profiles,
    (event) => !names.has(event.pubkey) && learnAuthorName(event.pubkey, parseAuthorEvent(event)),
  );
  return areShared.includes(true);
}

/** Appends enough of the public key to distinguish the user from all others with this name. */
export const disambiguateName: DisambiguateName = (pubkey, name, nicknames, staff) => {
  const skeleton = skeletonOf(name);
  const others = [...(people.get(skeleton) ?? []), ...((nicknames && peopleByNickname(nicknames).get(skeleton)) ?? [])];
  const namesakes = others.filter((other) => other !== pubkey);
  const tail = SHOWN_ID.exec(name)?.[0] ?? '';
  // A name that ends like such an id could pass for a real one, so it gets one as well.
  if (!tail && (namesakes.length === 0 || (staff && isBestKnown(pubkey, namesakes, staff)))) return name;
  let digits = ID_DIGITS;
  while (digits < pubkey.length && namesakes.some((other) => other.endsWith(pubkey.slice(-digits)))) digits++;
  const id = `#${pubkey.slice(-digits)}`;
  return tail === id ? name : name + id;
};

/** Of people with the same name, a community knows its owner best, and after that the only member of staff. */
function isBestKnown(pubkey: string, namesakes: readonly string[], { isStaff, owner }: PlaceStaff): boolean {
  if (owner && [pubkey, ...namesakes].includes(owner)) return pubkey === owner;
  return isStaff(pubkey) && !namesakes.some(isStaff);
}

export function forgetNames(): void {
  people.clear();
  names.clear();
}

/** Normalises a name, so that names that look alike are equal. Only compares letters and digits, if there are any. */
export const skeletonOf = (name: string): string =>
  skeletons.recall(name, () => {
    const looks = readAsLatin(name.replace(SHOWN_ID, ''))
      .toLowerCase()
      .replace(/[i1|]/g, 'l')
      .replaceAll('cl', 'd')
      .replaceAll('rn', 'm')
      .replaceAll('vv', 'w')
      .replaceAll('0', 'o')
      .replace(/\s+/g, ' ')
      .trim();
    return looks.replace(NO_LETTERS, '') || looks;
  });

function peopleByNickname(nicknames: ReadonlyMap<string, string>): ReadonlyMap<string, readonly string[]> {
  const known = nicknameSkeletons.get(nicknames);
  if (known) return known;
  const bySkeleton = new Map<string, string[]>();
  for (const [pubkey, nickname] of nicknames) {
    const skeleton = skeletonOf(nickname);
    bySkeleton.set(skeleton, [...(bySkeleton.get(skeleton) ?? []), pubkey]);
  }
  nicknameSkeletons.set(nicknames, bySkeleton);
  return bySkeleton;
}
