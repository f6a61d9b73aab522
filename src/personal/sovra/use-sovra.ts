import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useListAccess } from '#src/accounts/lists/own/use-list-access.ts';
import { seedAuthorProfile } from '#src/core/profiles/profile-sync.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { setSovraBadgeVisible, setSovraMembership } from './change-membership.ts';
import type { SovraMembership } from './membership.ts';
import { publishMembership, type MembershipChange } from './publish-membership.ts';

const NOT_LOGGED_IN = messageDescriptor({ id: 'useSovra.notLoggedIn', defaultMessage: 'You must be logged in.' });

/** Changes the membership of the logged-in account. Rejects with a translated message. */
export function useSovra() {
  const access = useListAccess();
  const queryClient = useQueryClient();
  const { isPending, mutateAsync } = useMutation({
    networkMode: 'always',
    mutationFn: async (change: MembershipChange) => {
      if (!access) throw new Error(translate(NOT_LOGGED_IN));
      await publishMembership(access, change, (event) => seedAuthorProfile(queryClient, event.pubkey, event));
    },
  });
  return {
    isPending,
    /** Undefined cancels the membership. */
    publish: (membership: SovraMembership | undefined, { picture }: Pick<MembershipChange, 'picture'> = {}) =>
      mutateAsync({ edit: (content) => setSovraMembership(content, membership), picture }),
    publishBadge: (isVisible: boolean) => mutateAsync({ edit: (content) => setSovraBadgeVisible(content, isVisible) }),
  };
}
