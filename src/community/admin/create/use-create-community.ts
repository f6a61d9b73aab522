import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { COMMUNITY_LISTS_KEY } from '#src/core/names/query-keys.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { defaultVoiceBrokers } from '#src/core/voice/brokers.ts';
import { useCommunityListActions } from '#src/community/sync/list/use-community-list-actions.ts';
import { createCommunity, type NewCommunityInput } from './create-community.ts';

/** Without relays the community gets those of the person's settings, and likewise the places for its calls. */
export function useCreateCommunity() {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const ownRelays = useSetting('communityRelays');
  const queryClient = useQueryClient();
  const { mutateAsync: changeList } = useCommunityListActions();
  return useMutation({
    networkMode: 'always',
    mutationFn: (input: Omit<NewCommunityInput, 'relays'> & { readonly relays?: readonly string[] }) =>
      createCommunity(
        { changeList, pool, ...(user && { user }) },
        {
          avBrokers: defaultVoiceBrokers(),
          ...input,
          relays: input.relays ?? (ownRelays.length > 0 ? ownRelays : DEFAULT_COMMUNITY_RELAYS),
        },
      ),
    onSuccess: () => void queryClient.invalidateQueries({ queryKey: COMMUNITY_LISTS_KEY }),
  });
}
