import { useMutation } from '@tanstack/react-query';
import { useUserGroupListMutation } from '#src/accounts/lists/groups/use-user-group-list.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useJoinNip29Group } from './use-group-membership.ts';

interface JoinTexts {
  readonly sent: MessageDescriptor;
  readonly sentText: MessageDescriptor;
  readonly failed: MessageDescriptor;
}

/** For a button that asks to be let into a group, with the code of an invite. It tells the person what came of it. */
export function useJoinRequest(relay: RelayUrl, groupId: string, { failed, sent, sentText }: JoinTexts) {
  const join = useJoinNip29Group(relay, groupId);
  const { mutate: changeList } = useUserGroupListMutation();
  return useMutation({
    networkMode: 'always',
    mutationFn: (code: string | undefined) => join({ code }),
    onSuccess() {
      // The group is joined, whether or not the account's own list says so by now.
      changeList({ type: 'add-group', ref: { id: groupId, relay } });
      toast({ title: translate(sent), description: translate(sentText) });
    },
    onError: (error) => toastFailure(translate(failed), error),
  });
}
