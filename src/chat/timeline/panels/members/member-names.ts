// What members are called, for sorting and searching thousands of them without drawing one.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { plainLetters } from '#src/core/plain-letters.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { profileDisplayName } from '#src/shell/ui/people/display-name.ts';
import type { KnownProfiles, KnownServerProfiles } from './use-known-profiles.ts';

export interface KnownNames {
  readonly profiles: KnownProfiles;
  /** What people are called here. */
  readonly nicknames: ReadonlyMap<string, string> | undefined;
  /** What they call themselves here. */
  readonly serverProfiles?: KnownServerProfiles;
}

const HEX_PREFIX = /^[0-9a-f]{8,}$/;

/** The next list is nearly the same, and what is nearly in order is sorted in a tenth of the time. */
let lastSorted: readonly Pubkey[] = [];

function nearlySorted(people: readonly Pubkey[]): Pubkey[] {
  const left = new Set(people);
  return [...lastSorted.filter((pubkey) => left.delete(pubkey)), ...left];
}

/** By name, as the reader's language sorts; those without one come last. */
export function sortByName(people: readonly Pubkey[], known: KnownNames, locale: string): Pubkey[] {
  const { nicknames, profiles, serverProfiles } = known;
  const { compare } = new Intl.Collator(locale, { sensitivity: 'base', numeric: true });
  lastSorted = nearlySorted(people)
    .map((pubkey) => {
      const { display_name: shown, name: given } = profiles.get(pubkey) ?? {};
      const nickname = nicknames?.get(pubkey) || serverProfiles?.get(pubkey)?.nickname;
      // As the list shows them.
      return { pubkey, name: (nickname || given || shown || '').trim() };
    })
    .sort((a, b) => {
      if (!a.name !== !b.name) return a.name ? -1 : 1;
      return (a.name && compare(a.name, b.name)) || (a.pubkey < b.pubkey ? -1 : 1);
    })
    .map(({ pubkey }) => pubkey);
  return [...lastSorted];
}

/** By words of a name, or by the beginning of a key. Nothing when nothing is searched. */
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
