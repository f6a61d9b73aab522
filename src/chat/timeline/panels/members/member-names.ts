// Sorts and searches thousands of members by name without rendering them.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { plainLetters } from '#src/core/plain-letters.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { profileDisplayName } from '#src/shell/ui/people/display-name.ts';
import type { KnownProfiles, KnownServerProfiles } from './use-known-profiles.ts';

export interface KnownNames {
  readonly profiles: KnownProfiles;
  /** The nicknames that the user has given. */
  readonly nicknames: ReadonlyMap<string, string> | undefined;
  /** The profiles that members have set for this server. */
  readonly serverProfiles?: KnownServerProfiles;
}

const HEX_PREFIX = /^[0-9a-f]{8,}$/;

interface NamedMember {
  readonly pubkey: Pubkey;
  /** The same name that the list shows. */
  readonly name: string;
}

/** The previous result. Consecutive lists differ in few members, so only these are sorted. */
let last: { readonly locale: string; readonly members: readonly NamedMember[] } = { locale: '', members: [] };

/** Sorts by name in the user's language; members without a name come last. */
export function sortByName(people: readonly Pubkey[], known: KnownNames, locale: string): Pubkey[] {
  const { nicknames, profiles, serverProfiles } = known;
  const { compare } = new Intl.Collator(locale, { sensitivity: 'base', numeric: true });
  const nameOf = (pubkey: Pubkey) => {
    const { display_name: shown, name: given } = profiles.get(pubkey) ?? {};
    const nickname = nicknames?.get(pubkey) || serverProfiles?.get(pubkey)?.nickname;
    return (nickname || given || shown || '').trim();
  };
  const order = (a: NamedMember, b: NamedMember) => {
    if (!a.name !== !b.name) return a.name ? -1 : 1;
    return (a.name && compare(a.name, b.name)) || (a.pubkey < b.pubkey ? -1 : 1);
  };
  const left = new Set(people);
  const isKept = ({ name, pubkey }: NamedMember) => left.has(pubkey) && name === nameOf(pubkey) && left.delete(pubkey);
  const kept = last.locale === locale ? last.members.filter(isKept) : [];
  const added = Array.from(left, (pubkey) => ({ pubkey, name: nameOf(pubkey) })).sort(order);
  const members = mergeSorted(kept, added, order);
  last = { locale, members };
  return members.map(({ pubkey }) => pubkey);
}

/** Merges a short list into a long one. */
function mergeSorted<Item>(
  long: readonly Item[],
  short: readonly Item[],
  order: (a: Item, b: Item) => number,
): readonly Item[] {
  let start = 0;
  const parts = short.map((item) => {
    let [from, to] = [start, long.length];
    while (from < to) {
      const middle = (from + to) >> 1;
      if (order(long[middle]!, item) < 0) from = middle + 1;
      else to = middle;
    }
    const before = long.slice(start, from);
    start = from;
    return [...before, item];
  });
  return [...parts.flat(), ...long.slice(start)];
}

/** Matches words of a name or the beginning of a public key. `undefined` if the query is empty. */
export function findMembers(
  people: readonly Pubkey[],
  typed: string,
  { nicknames, profiles, serverProfiles }: KnownNames,
): ReadonlySet<Pubkey> | undefined {
  const query = typed.trim().replace(/^@+/, '').toLowerCase();
  if (!query) return undefined;
  const isNpub = query.startsWith('npub1');
  if (isNpub || HEX_PREFIX.test(query)) {
    return new Set(
      people.filter((pubkey) => pubkey.startsWith(query) || (isNpub && safeNpubEncode(pubkey)?.startsWith(query))),
    );
  }
  const words = plainLetters(query).split(/\s+/);
  return new Set(
    people.filter((pubkey) => {
      const metadata = profiles.get(pubkey);
      const { display_name: shown, name, nip05 } = metadata ?? {};
      const { label, nickname } = serverProfiles?.get(pubkey) ?? {};
      const text = [nicknames?.get(pubkey), nickname, label, name, shown, nip05, profileDisplayName(metadata, pubkey)]
        .filter(Boolean)
        .join(' ');
      const plain = plainLetters(text);
      return words.every((word) => plain.includes(word));
    }),
  );
}
