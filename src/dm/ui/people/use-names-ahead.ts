import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { authorQueryOptions } from '#src/core/profiles/author-query.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { splitPeerKey } from '../../conversation-key.ts';
import type { DmConversationKey } from '../../types.ts';

/**
 * Reads from the device what these conversations are called, before somebody looks for one by its name: the first letter
 * draws all of them, and each name that came later would sort them again.
 */
export function useNamesAhead(conversations: readonly DmConversationKey[]): void {
  const queryClient = useQueryClient();
  const eventStore = useEventStore();
  // A text, since lists are new at each render.
  const keys = conversations.join(' ');
  useEffect(() => {
    const people = new Set(keys.split(' ').flatMap((key) => splitPeerKey(key as DmConversationKey)));
    void mapInSlices([...people], (pubkey) => {
      void queryClient.prefetchQuery(authorQueryOptions(queryClient, eventStore, pubkey));
    });
  }, [queryClient, eventStore, keys]);
}
