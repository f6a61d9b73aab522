import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { type AuthorProfile, AUTHORS_KEY, type ProfileMetadata } from '#src/core/profiles/author-profile.ts';

export type KnownProfiles = ReadonlyMap<Pubkey, ProfileMetadata>;

const [AUTHORS] = AUTHORS_KEY;
/** Profiles come by the hundred. */
const TOGETHER_MS = 250;

/** The profiles in the query cache; another map whenever somebody is called something else. */
export function useKnownProfiles(): KnownProfiles {
  const queryClient = useQueryClient();
  const [profiles, setProfiles] = useState(() => profilesIn(queryClient));
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const unsubscribe = queryClient.getQueryCache().subscribe(({ query, type }) => {
      if (type !== 'updated' || query.queryKey[0] !== AUTHORS || timer) return;
      timer = setTimeout(() => {
        timer = undefined;
        const next = profilesIn(queryClient);
        setProfiles((known) => (hasSameNames(known, next) ? known : next));
      }, TOGETHER_MS);
    });
    return () => {
      unsubscribe();
      clearTimeout(timer);
    };
  }, [queryClient]);
  return profiles;
}

/** One by one by their keys, thousands would take many times as long. */
function profilesIn(queryClient: QueryClient): KnownProfiles {
  const profiles = new Map<Pubkey, ProfileMetadata>();
  for (const { queryKey, state } of queryClient.getQueryCache().getAll()) {
    const metadata = queryKey[0] === AUTHORS ? (state.data as AuthorProfile | undefined)?.metadata : undefined;
    if (metadata) profiles.set(queryKey.at(-1) as Pubkey, metadata);
  }
  return profiles;
}

const hasSameNames = (known: KnownProfiles, next: KnownProfiles): boolean =>
  known.size === next.size &&
  [...next].every(([pubkey, { display_name: shown, name, nip05 }]) => {
    const old = known.get(pubkey);
    return old !== undefined && old.name === name && old.display_name === shown && old.nip05 === nip05;
  });
