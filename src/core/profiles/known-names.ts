import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { mapInSlices } from '../relay/in-slices.ts';
import { useEventStore } from '../store/use-event-store.tsx';
import { type AuthorProfile, AUTHORS_KEY, parseAuthorEvent } from './author-profile.ts';
import { setTellApart } from './distinct-name.ts';
import { hasNotedName, noteAuthorName, tellApart } from './namesakes.ts';

const MAX_PROFILES = 5_000;

/**
 * Tells people with one name apart: those whom the page has met, and those whom only the device remembers, since whoever
 * takes a name does so while the other one is away.
 */
export function KnownNames(): null {
  const queryClient = useQueryClient();
  const store = useEventStore();
  useEffect(() => {
    const noteAll = async () => {
      const profiles = await (await store).query([{ kinds: [0], limit: MAX_PROFILES }]);
      await mapInSlices(profiles, (event) => {
        if (!hasNotedName(event.pubkey)) noteAuthorName(event.pubkey, parseAuthorEvent(event));
      });
    };
    const stopTelling = setTellApart(tellApart);
    const note = ([, pubkey]: readonly unknown[], profile: AuthorProfile | undefined) =>
      profile?.event && noteAuthorName(pubkey as string, profile);
    for (const [key, profile] of queryClient.getQueriesData<AuthorProfile>({ queryKey: AUTHORS_KEY })) {
      note(key, profile);
    }
    const stopListening = queryClient.getQueryCache().subscribe(({ type, query }) => {
      if (type === 'updated' && query.queryKey[0] === AUTHORS_KEY[0]) {
        note(query.queryKey, query.state.data as AuthorProfile | undefined);
      }
    });
    noteAll().catch(() => {}); // Those on the page are still told apart.
    return () => {
      stopListening();
      stopTelling();
    };
  }, [queryClient, store]);
  return null;
}
