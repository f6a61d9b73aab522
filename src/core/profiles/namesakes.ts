// Anybody can take the name of somebody else. Of two people with one name each shows the end of their public key.
import { BoundedMap } from '../bounded-map.ts';
import type { EventStore } from '../contracts/store.ts';
import { registerExitReset } from '../exit-resets.ts';
import { readAsLatin } from '../lookalike-letters.ts';
import { mapInSlices } from '../relay/in-slices.ts';
import { type AuthorProfile, parseAuthorEvent } from './author-profile.ts';
import { noteNamesakes, type TellApart } from './distinct-name.ts';
import { visibleName } from './visible-name.ts';

const MAX_PROFILES = 5_000;
const ID_DIGITS = 4;
const SHOWN_ID = /\s*#\s*[0-9a-f]{4,64}$/i;

/** By name as it reads at a glance. */
const people = new Map<string, Set<string>>();
/** By public key. */
const names = new Map<string, string>();
const looks = new BoundedMap<string, string>(5_000);
const nicknameLooks = new WeakMap<ReadonlyMap<string, string>, ReadonlyMap<string, readonly string[]>>();

/** What somebody is called by a profile that the device has. */
export function noteAuthorName(pubkey: string, profile: Pick<AuthorProfile, 'metadata'>): void {
  if (learnAuthorName(pubkey, profile)) noteNamesakes();
}

/** The same for one of many: whoever shows a name has to hear of it if this returns true, and once is enough. */
export function learnAuthorName(pubkey: string, { metadata }: Pick<AuthorProfile, 'metadata'>): boolean {
  const look = lookOf(visibleName(metadata?.name ?? '') || visibleName(metadata?.display_name ?? ''));
  const before = names.get(pubkey) ?? '';
  if (before === look) return false;
  if (names.size === 0) registerExitReset('namesakes', forgetNames);
  names.set(pubkey, look);
  people.get(before)?.delete(pubkey);
  const namesakes = people.get(look) ?? new Set();
  if (look) people.set(look, namesakes.add(pubkey));
  return namesakes.size > 1 || (people.get(before)?.size ?? 0) > 0;
}

/** Also the names of those whom only the device remembers. Returns true if some of them are shared. */
export async function learnStoredNames(store: Pick<EventStore, 'query'>): Promise<boolean> {
  const profiles = await store.query([{ kinds: [0], limit: MAX_PROFILES }]);
  const areShared = await mapInSlices(
    profiles,
    (event) => !names.has(event.pubkey) && learnAuthorName(event.pubkey, parseAuthorEvent(event)),
  );
  return areShared.includes(true);
}

/** The name, and behind it as much of the key as tells the person from all others who are called so here. */
export const tellApart: TellApart = (pubkey, name, nicknames) => {
  const look = lookOf(name);
  const others = [...(people.get(look) ?? []), ...((nicknames && peopleByNickname(nicknames).get(look)) ?? [])];
  const namesakes = others.filter((other) => other !== pubkey);
  const tail = SHOWN_ID.exec(name)?.[0] ?? '';
  // A name that ends like such an id would pass for one that has it.
  if (namesakes.length === 0 && !tail) return name;
  let digits = ID_DIGITS;
  while (digits < pubkey.length && namesakes.some((other) => other.endsWith(pubkey.slice(-digits)))) digits++;
  const id = `#${pubkey.slice(-digits)}`;
  return tail === id ? name : name + id;
};

export function forgetNames(): void {
  people.clear();
  names.clear();
}

/** Names that people take for the same are the same here. */
const lookOf = (name: string): string =>
  looks.recall(name, () =>
    readAsLatin(name.replace(SHOWN_ID, ''))
      .toLowerCase()
      .replace(/[i1|]/g, 'l')
      .replaceAll('0', 'o')
      .replace(/\s+/g, ' ')
      .trim(),
  );

function peopleByNickname(nicknames: ReadonlyMap<string, string>): ReadonlyMap<string, readonly string[]> {
  const known = nicknameLooks.get(nicknames);
  if (known) return known;
  const byLook = new Map<string, string[]>();
  for (const [pubkey, nickname] of nicknames) {
    const look = lookOf(nickname);
    byLook.set(look, [...(byLook.get(look) ?? []), pubkey]);
  }
  nicknameLooks.set(nicknames, byLook);
  return byLook;
}
