import { useMutation } from '@tanstack/react-query';
import { useUserGroupListMutation } from '#src/accounts/lists/groups/use-user-group-list.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { introduceTo } from '#src/core/relay/strange-relays.ts';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useJoinNip29Group } from './use-group-membership.ts';

interface JoinTexts {
  readonly sent: MessageDescriptor;
  readonly sentText: MessageDescriptor;
  readonly failed: MessageDescriptor;
}

/**
 * For a button that requests to join a group, with the code of an invite if there is one. Shows the result as a toast.
 */
export function useJoinRequest(relay: RelayUrl, groupId: string, { failed, sent, sentText }: JoinTexts) {
  const join = useJoinNip29Group(relay, groupId);
  const { mutate: changeList } = useUserGroupListMutation();
  return useMutation({
    networkMode: 'always',
    mutationFn: (code: string | undefined) => {
      introduceTo(relay);
      return join({ code });
    },
    onSuccess() {
      // Doesn't wait for the account's list of groups, because the group is joined in any case.
      changeList({ type: 'add-group', ref: { id: groupId, relay } });
      toast({ title: translate(sent), description: translate(sentText) });
    },
    onError: (error) => toastFailure(translate(failed), error),
  });
}
