import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useEventStore } from '../store/use-event-store.tsx';
import { type AuthorProfile, AUTHORS_KEY } from './author-profile.ts';
import { noteNamesakes, setTellApart } from './distinct-name.ts';
import { learnAuthorName, learnStoredNames, noteAuthorName, tellApart } from './namesakes.ts';

/**
 * Tells people with one name apart: those whom the page has met, and those whom only the device remembers, since whoever
 * takes a name does so while the other one is away.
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
    const stopTelling = setTellApart(tellApart);
    const stopListening = queryClient.getQueryCache().subscribe(({ type, query }) => {
      if (type !== 'updated' || query.queryKey[0] !== AUTHORS_KEY[0]) return;
      const profile = query.state.data as AuthorProfile | undefined;
      if (profile?.event) noteAuthorName(query.queryKey[1] as string, profile);
    });
    noteAll().catch(() => {}); // Those on the page are still told apart.
    return () => {
      stopListening();
      stopTelling();
    };
  }, [queryClient, store]);
  return null;
}
