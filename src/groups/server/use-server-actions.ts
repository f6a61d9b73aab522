import { useUserGroupListMutation } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { copyText } from '#src/core/media/clipboard.ts';
import { useVisit } from '#src/core/relay/strange-relays.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildShareUrl } from '#src/shell/routes/route-functions.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useMutes } from '#src/community/admin/use-mutes.ts';

const MESSAGES = messageDescriptorMap({
  copiedLink: { id: 'useServerActions.copiedLink', defaultMessage: 'Copied link' },
  copyFailed: { id: 'useServerActions.copyFailed', defaultMessage: 'Copy failed' },
  added: { id: 'addDialog.serverAdded', defaultMessage: 'Server added' },
  addFailed: { id: 'useServerActions.addFailed', defaultMessage: "Couldn't add the server" },
  removed: { id: 'useServerActions.removed', defaultMessage: 'Server removed' },
  removedQueued: {
    id: 'useServerActions.removedQueued',
    defaultMessage: '{relayUrl} will sync when the network is back.',
  },
  removeFailed: { id: 'useServerActions.removeFailed', defaultMessage: "Couldn't remove server everywhere" },
});

/** The actions for a whole server. */
export function useServerActions(relayUrl: RelayUrl) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const { isCommunityMuted, toggleCommunityMute } = useMutes();
  const { mutateAsync: changeList } = useUserGroupListMutation();
  const navigate = useNavigate();
  const isStranger = useVisit(relayUrl) === 'stranger';
  const copyLink = () =>
    copyText(buildShareUrl({ kind: 'nip29', relayUrl })).then(
      () => void toast({ title: formatMessage(MESSAGES.copiedLink) }),
      () => void toast({ title: formatMessage(MESSAGES.copyFailed), variant: 'destructive' }),
    );
  const addServer = async () => {
    try {
      await changeList({ type: 'add-server', url: relayUrl });
    } catch (error) {
      // Otherwise it is sent when the network is back.
      if (!isPublishQueuedError(error)) return toastFailure(formatMessage(MESSAGES.addFailed), error);
    }
    return toast({ title: formatMessage(MESSAGES.added), description: relayUrl });
  };
  const removeServer = async () => {
    if (!user) return;
    const removal = changeList({ type: 'remove-server', url: relayUrl });
    void navigate('/');
    const title = formatMessage(MESSAGES.removed);
    try {
      await removal;
      toast({ title, description: relayUrl });
    } catch (error) {
      if (isPublishQueuedError(error)) {
        toast({ title, description: formatMessage(MESSAGES.removedQueued, { relayUrl }) });
        return;
      }
      console.error('Failed to sync server removal to group list:', error);
      toastFailure(formatMessage(MESSAGES.removeFailed), error);
    }
  };
  return {
    serverMuted: isCommunityMuted(relayUrl),
    isRemovable: user !== undefined && !isStranger,
    /** Undefined unless the account is unknown to the server. */
    addServer: user && isStranger ? addServer : undefined,
    toggleMute: () => toggleCommunityMute(relayUrl),
    copyLink,
    removeServer,
  };
}
