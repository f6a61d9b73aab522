import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext, useEffect } from 'react';
import { useUserBlockedPredicate } from '../blocklist/use-blocked-predicates.ts';
import { CurrentUserContext } from '../publish/current-user-context.ts';
import { useNostr } from '../relay/nostr-provider.tsx';
import { useEventStore } from '../store/use-event-store.tsx';
import type { AuthorProfile } from './author-profile.ts';
import { authorQueryOptions } from './author-query.ts';
import { MuteListContext } from './mute-list-context.ts';
import { useProfilePending } from './profile-pending.ts';
import { wantProfiles } from './profile-sync.ts';

const NOTHING: AuthorProfile = {};

/** A user's profile, subject to blocks and mutes, kept up to date while the component is mounted. */
export function useAuthor(pubkey: string | undefined) {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const isBlocked = useUserBlockedPredicate();
  const { mutedPubkeys } = useContext(MuteListContext);
  useEffect(() => wantProfiles(pubkey ? [pubkey] : [], { nostr, queryClient }), [nostr, queryClient, pubkey]);
  return useQuery({
    ...authorQueryOptions(queryClient, useEventStore(), pubkey),
    select: (profile) => {
      if (!pubkey || isBlocked(pubkey)) return NOTHING;
      return mutedPubkeys.has(pubkey) ? withoutPictures(profile) : profile;
    },
  });
}

/** The signed-in account with its profile. */
export function useCurrentUserProfile() {
  const { user, users } = useContext(CurrentUserContext);
  const { data, isLoading } = useAuthor(user?.pubkey);
  return { user, users, ...data, isLoading };
}

/** The value for the UI kit's `ProfileHookContext`. */
export function useKnownAuthor(pubkey: string | undefined) {
  const { data } = useAuthor(pubkey);
  return { metadata: data?.metadata, tags: data?.event?.tags, pending: useProfilePending(pubkey) };
}

function withoutPictures({ metadata, event }: AuthorProfile): AuthorProfile {
  return { event, metadata: metadata && { ...metadata, picture: undefined, banner: undefined } };
}
