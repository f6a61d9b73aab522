import { useQueries, useQueryClient, type UseQueryResult } from '@tanstack/react-query';
import { useContext, useEffect } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { type AuthorProfile, authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { authorQueryOptions } from '#src/core/profiles/author-query.ts';
import { wantProfiles } from '#src/core/profiles/profile-sync.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { profileDisplayName, useProfileDisplayNames } from '#src/shell/ui/people/display-name.ts';
import { PlaceStaffContext } from '#src/shell/ui/people/people-context.ts';
import { mentionLabel } from './model/mentions.ts';
import type { LabelOf } from './model/types.ts';

/** Returns the function that labels the mentions of a text. Its identity changes only when a name does. */
export function useMentionLabels(pubkeys: readonly Pubkey[]): LabelOf {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const eventStore = useEventStore();
  const wanted = pubkeys.join(' ');
  useEffect(() => wantProfiles(wanted ? wanted.split(' ') : [], { nostr, queryClient }), [nostr, queryClient, wanted]);
  const names = useQueries({
    queries: pubkeys.map((pubkey) => authorQueryOptions(queryClient, eventStore, pubkey)),
    combine: namesOf,
  });
  const shown = useProfileDisplayNames(pubkeys.map((pubkey, index) => ({ pubkey, metadata: { name: names[index] } })));
  const known = new Map(pubkeys.map((pubkey, index) => [pubkey, names[index] && shown[index]]));
  const staff = useContext(PlaceStaffContext);
  // A person who was just selected isn't in `known` yet, but the suggestion list has left their profile in the cache.
  const cachedName = (pubkey: Pubkey) => {
    const name = nameOf(queryClient.getQueryData<AuthorProfile>(authorQueryKey(pubkey)));
    return name && profileDisplayName({ name }, pubkey, staff);
  };
  return (pubkey) => mentionLabel(known.get(pubkey) || cachedName(pubkey), pubkey);
}

const namesOf = (profiles: readonly UseQueryResult<AuthorProfile>[]) => profiles.map(({ data }) => nameOf(data));

const nameOf = (profile: AuthorProfile | undefined): string | undefined =>
  profile?.metadata?.name || profile?.metadata?.display_name;
