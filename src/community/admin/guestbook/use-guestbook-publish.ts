import { useMutation } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { translate } from '#src/i18n/translate.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityDissolved } from '#src/community/sync/control/use-community-dissolved.ts';
import { GUESTBOOK_TEXTS, type GuestbookPublishRequest, publishGuestbookEntry } from './publish-guestbook-entry.ts';

/** Publishes guestbook entries as the signed-in account. */
export function useGuestbookPublish(community: Community | undefined) {
  const { user } = useCurrentUser();
  const { nostr } = useNostr();
  const { data: dissolvedAtMs } = useCommunityDissolved(community);
  return useMutation({
    networkMode: 'always',
    mutationFn: async (request: GuestbookPublishRequest) => {
      if (!user || !community) throw new Error(translate(GUESTBOOK_TEXTS.notReady));
      await publishGuestbookEntry(nostr, community, user, request, dissolvedAtMs);
    },
  });
}
