// What members are called, for sorting and searching thousands of them without drawing one.
import type { QueryClient } from '@tanstack/react-query';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { authorQueryKey } from '#src/core/names/query-keys.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import type { AuthorProfile } from '#src/core/profiles/author-profile.ts';
import { profileDisplayName } from '#src/shell/ui/people/display-name.ts';

type Nicknames = ReadonlyMap<string, string> | undefined;

const HEX_PREFIX = /^[0-9a-f]{8,}$/;

const profileOf = (queryClient: QueryClient, pubkey: Pubkey) =>
  queryClient.getQueryData<AuthorProfile>(authorQueryKey(pubkey))?.metadata;

/** Nothing for people without a name. */
function sortName(queryClient: QueryClient, nicknames: Nicknames, pubkey: Pubkey): string {
  const { display_name: shown, name } = profileOf(queryClient, pubkey) ?? {};
  return (nicknames?.get(pubkey) || shown || name || '').trim();
}

/** By name, as the reader's language sorts; those without one come last. */
export function sortByName(
  people: readonly Pubkey[],
  { locale, nicknames, queryClient }: { queryClient: QueryClient; nicknames: Nicknames; locale: string },
): Pubkey[] {
  const { compare } = new Intl.Collator(locale, { sensitivity: 'base', numeric: true });
  return people
    .map((pubkey) => ({ pubkey, name: sortName(queryClient, nicknames, pubkey) }))
    .toSorted((a, b) => {
      if (!a.name !== !b.name) return a.name ? -1 : 1;
      return (a.name && compare(a.name, b.name)) || (a.pubkey < b.pubkey ? -1 : 1);
    })
    .map(({ pubkey }) => pubkey);
}

/** By words of a name, or by the beginning of a key. Nothing when nothing is searched. */
export function findMembers(
  people: readonly Pubkey[],
  typed: string,
  { nicknames, queryClient }: { queryClient: QueryClient; nicknames: Nicknames },
): ReadonlySet<Pubkey> | undefined {
  const query = typed.trim().replace(/^@+/, '').toLowerCase();
  if (!query) return undefined;
  const isNpub = query.startsWith('npub1');
  if (isNpub || HEX_PREFIX.test(query)) {
    return new Set(
      people.filter((pubkey) => pubkey.startsWith(query) || (isNpub && safeNpubEncode(pubkey)?.startsWith(query))),
    );
  }
  const words = query.split(/\s+/);
  return new Set(
    people.filter((pubkey) => {
      const metadata = profileOf(queryClient, pubkey);
      const { display_name: shown, name, nip05 } = metadata ?? {};
      const text = [nicknames?.get(pubkey), name, shown, nip05, profileDisplayName(metadata, pubkey)]
        .filter(Boolean)
        .join(' ')
        .toLowerCase();
      return words.every((word) => text.includes(word));
    }),
  );
}
