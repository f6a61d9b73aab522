import { useQueries, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ProfileMetadata } from '#src/core/profiles/author-profile.ts';
import { authorQueryOptions } from '#src/core/profiles/author-query.ts';
import { wantProfiles } from '#src/core/profiles/profile-sync.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { EventTags } from '#src/shell/ui/people/people-context.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { conversationSearchText, joinParticipantNames, participantDisplayNames } from '../../participant-names.ts';
import { NOTE_TO_SELF_LABEL } from './note-to-self.tsx';

export interface DmConversationName {
  readonly name: string;
  /** All that somebody may type to find the conversation. */
  readonly searchText: string;
  /** Of the one other person; missing in groups and notes. */
  readonly metadata?: ProfileMetadata | undefined;
  /** Of that person's profile event: they hold its custom emoji. */
  readonly emojiTags?: EventTags | undefined;
}

/** What a conversation is called: after its people, whose profiles are kept current meanwhile. */
export function useDmConversationName(peers: readonly Pubkey[]): DmConversationName {
  const { formatMessage } = useAppIntl();
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const eventStore = useEventStore();
  const self = useCurrentUser().user?.pubkey;
  // A text, since lists are new at each render.
  const people = peers.join();
  useEffect(
    () => wantProfiles(people.split(',').filter(Boolean), { nostr, queryClient }),
    [nostr, queryClient, people],
  );
  const profiles = useQueries({ queries: peers.map((peer) => authorQueryOptions(queryClient, eventStore, peer)) });

  const profileOf = (pubkey: string) => profiles[peers.indexOf(pubkey as Pubkey)]?.data?.metadata;
  const searchText = conversationSearchText(peers, profileOf);
  if (people === self) {
    const name = formatMessage(NOTE_TO_SELF_LABEL);
    return { name, searchText: `${name} ${searchText}` };
  }
  const name = joinParticipantNames(participantDisplayNames(peers, profileOf));
  if (peers.length !== 1) return { name, searchText };
  const { event, metadata } = profiles[0]?.data ?? {};
  return { name, searchText, metadata, emojiTags: event?.tags };
}
