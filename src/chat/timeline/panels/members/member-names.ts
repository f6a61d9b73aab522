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

/** The previous result: consecutive lists are similar, and sorting a nearly sorted list takes a tenth of the time. */
let lastSorted: readonly Pubkey[] = [];

function nearlySorted(people: readonly Pubkey[]): Pubkey[] {
  const left = new Set(people);
  return [...lastSorted.filter((pubkey) => left.delete(pubkey)), ...left];
}

/** Sorts by name in the user's language; members without a name come last. */
export function sortByName(people: readonly Pubkey[], known: KnownNames, locale: string): Pubkey[] {
  const { nicknames, profiles, serverProfiles } = known;
  const { compare } = new Intl.Collator(locale, { sensitivity: 'base', numeric: true });
  lastSorted = nearlySorted(people)
    .map((pubkey) => {
      const { display_name: shown, name: given } = profiles.get(pubkey) ?? {};
      const nickname = nicknames?.get(pubkey) || serverProfiles?.get(pubkey)?.nickname;
      // The same name that the list shows.
      return { pubkey, name: (nickname || given || shown || '').trim() };
    })
    .sort((a, b) => {
      if (!a.name !== !b.name) return a.name ? -1 : 1;
      return (a.name && compare(a.name, b.name)) || (a.pubkey < b.pubkey ? -1 : 1);
    })
    .map(({ pubkey }) => pubkey);
  return [...lastSorted];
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
