import { useQueries, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ProfileMetadata } from '#src/core/profiles/author-profile.ts';
import { authorQueryOptions } from '#src/core/profiles/author-query.ts';
import { wantProfiles } from '#src/core/profiles/profile-sync.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { spokenName, useProfileDisplayNames } from '#src/shell/ui/people/display-name.ts';
import type { EventTags } from '#src/shell/ui/people/people-context.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { joinParticipantNames, namedParticipants, participantKeys, participantTexts } from '../../participant-names.ts';
import { NOTE_TO_SELF_LABEL } from './note-to-self.tsx';

export interface DmConversationName {
  readonly name: string;
  /** The names in all participants' profiles, including those left out of `name`. */
  readonly peopleText: string;
  /** Everything that the conversation can be found by in a search. */
  readonly searchText: string;
  /** The profile of the other person; undefined for groups and notes. */
  readonly metadata?: ProfileMetadata | undefined;
  /** The tags of that person's profile event, which contain its custom emoji. */
  readonly emojiTags?: EventTags | undefined;
}

/** The name of a conversation, made of its participants' names. Also keeps their profiles up to date. */
export function useDmConversationName(peers: readonly Pubkey[]): DmConversationName {
  const { formatMessage } = useAppIntl();
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const eventStore = useEventStore();
  const self = useCurrentUser().user?.pubkey;
  // A string, because the array is new in each render.
  const people = peers.join();
  useEffect(
    () => wantProfiles(people.split(',').filter(Boolean), { nostr, queryClient }),
    [nostr, queryClient, people],
  );
  const profiles = useQueries({ queries: peers.map((peer) => authorQueryOptions(queryClient, eventStore, peer)) });

  const profileOf = (pubkey: string) => profiles[peers.indexOf(pubkey as Pubkey)]?.data?.metadata;
  const named = namedParticipants(peers);
  const names = useProfileDisplayNames(named.map((pubkey) => ({ pubkey, metadata: profileOf(pubkey) })));
  const peopleText = participantTexts(peers, profileOf);
  const searchText = `${peopleText} ${participantKeys(peers)}`;
  if (people === self) {
    const name = formatMessage(NOTE_TO_SELF_LABEL);
    return { name, peopleText, searchText: `${name} ${searchText}` };
  }
  if (peers.length !== 1) {
    const apart = named.map((pubkey, at) => spokenName(names[at] ?? '', pubkey));
    return { name: joinParticipantNames(apart, peers.length), peopleText, searchText };
  }
  const { event, metadata } = profiles[0]?.data ?? {};
  return { name: names.join(), peopleText, searchText, metadata, emojiTags: event?.tags };
}
