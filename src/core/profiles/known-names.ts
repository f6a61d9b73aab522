import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useEventStore } from '../store/use-event-store.tsx';
import { type AuthorProfile, AUTHORS_KEY } from './author-profile.ts';
import { noteNamesakes, setNameDisambiguator } from './distinct-name.ts';
import { disambiguateName, learnAuthorName, learnStoredNames, noteAuthorName } from './namesakes.ts';

/**
 * Distinguishes users with the same name. This includes users known only from the device database, because
 * impersonators may act while the original is away.
 */
export function KnownNames(): null {
  const queryClient = useQueryClient();
  const store = useEventStore();
  useEffect(() => {
    const noteAll = async () => {
      if (await learnStoredNames(await store)) noteNamesakes();
    };
    for (const [[, pubkey], profile] of queryClient.getQueriesData<AuthorProfile>({ queryKey: AUTHORS_KEY })) {
      if (profile?.event) learnAuthorName(pubkey as string, profile);
    }
    const unregister = setNameDisambiguator(disambiguateName);
    const stopListening = queryClient.getQueryCache().subscribe(({ type, query }) => {
      if (type !== 'updated' || query.queryKey[0] !== AUTHORS_KEY[0]) return;
      const profile = query.state.data as AuthorProfile | undefined;
      if (profile?.event) noteAuthorName(query.queryKey[1] as string, profile);
    });
    noteAll().catch(() => {}); // Users loaded by the page are still distinguished.
    return () => {
      stopListening();
      unregister();
    };
  }, [queryClient, store]);
  return null;
}
