import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { authorQueryOptions } from '#src/core/profiles/author-query.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { splitPeerKey } from '../../conversation-key.ts';
import type { DmConversationKey } from '../../types.ts';

/**
 * Loads the names of these conversations from the device before the user searches for one. The first letter typed
 * renders all of them, and each name that arrived later would sort them again.
 */
export function useNamesAhead(conversations: readonly DmConversationKey[]): void {
  const queryClient = useQueryClient();
  const eventStore = useEventStore();
  // A string, because the array is new in each render.
  const keys = conversations.join(' ');
  useEffect(() => {
    const people = new Set(keys.split(' ').flatMap((key) => splitPeerKey(key as DmConversationKey)));
    void mapInSlices([...people], (pubkey) => {
      void queryClient.prefetchQuery(authorQueryOptions(queryClient, eventStore, pubkey));
    });
  }, [queryClient, eventStore, keys]);
}
