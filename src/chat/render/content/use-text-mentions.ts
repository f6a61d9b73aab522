import { useQueries, useQueryClient, type UseQueryResult } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { AuthorProfile } from '#src/core/profiles/author-profile.ts';
import { authorQueryOptions } from '#src/core/profiles/author-query.ts';
import { wantProfiles } from '#src/core/profiles/profile-sync.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { buildTextMentionIndex, type TextMentionIndex } from '#src/chat/render/text/text-mentions.ts';

/** Maps the names that a text may mention to people. Updates when their profiles change. */
export function useTextMentions(people: readonly string[]): TextMentionIndex {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const eventStore = useEventStore();
  const key = people.join();
  useEffect(() => wantProfiles(key.split(','), { nostr, queryClient }), [nostr, queryClient, key]);
  const profiles = useQueries({
    queries: people.map((pubkey) => authorQueryOptions(queryClient, eventStore, pubkey)),
    combine: metadataOf,
  });
  return buildTextMentionIndex(people.map((pubkey, index) => [pubkey, profiles[index]]));
}

const metadataOf = (results: readonly UseQueryResult<AuthorProfile>[]) => results.map(({ data }) => data?.metadata);
