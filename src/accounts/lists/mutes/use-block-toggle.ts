import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useListAccess } from '../own/use-list-access.ts';
import { useBlockMutation, useUnblockMutation } from './use-block-mutations.ts';
import { useMuteList } from './use-mute-list.ts';

const MESSAGES = messageDescriptorMap({
  block: { id: 'useMuteList.block', defaultMessage: 'Block' },
  unblock: { id: 'useMuteList.unblock', defaultMessage: 'Unblock' },
  blocked: { id: 'useMuteList.blocked.title', defaultMessage: 'Blocked' },
  blockedText: {
    id: 'useMuteList.blocked.unblockLater',
    defaultMessage: "You won't see this person anymore. You can unblock them in the settings, under “Blocked people”.",
  },
  unblocked: { id: 'useMuteList.unblocked.title', defaultMessage: 'Unblocked' },
  unblockedText: { id: 'useMuteList.unblocked.description', defaultMessage: "You'll see this person again." },
  blockFailed: { id: 'useMuteList.blockFailed', defaultMessage: "Couldn't block" },
  unblockFailed: { id: 'useMuteList.unblockFailed', defaultMessage: "Couldn't unblock" },
  updateFailed: { id: 'useMuteList.updateFailed', defaultMessage: 'Failed to update your block list.' },
});

/** Blocks or unblocks a user from a menu and shows the result. Users can't block themselves. */
export function useBlockToggle(pubkey: string | undefined) {
  const { formatMessage } = useAppIntl();
  const me = useListAccess()?.user.pubkey;
  const muted = useMuteList().mutedPubkeys.has(pubkey ?? '');
  const block = useBlockMutation();
  const unblock = useUnblockMutation();
  const canMute = Boolean(pubkey && me && pubkey !== me);

  const toggle = async (): Promise<void> => {
    if (!pubkey || !canMute) return;
    const change = (muted ? unblock : block).mutateAsync(pubkey);
    // The person disappears or returns immediately, but relays can take several seconds to accept the new list.
    const notice = toast(
      muted
        ? { title: formatMessage(MESSAGES.unblocked), description: formatMessage(MESSAGES.unblockedText) }
        : { title: formatMessage(MESSAGES.blocked), description: formatMessage(MESSAGES.blockedText) },
    );
    try {
      await change;
    } catch (error) {
      notice.dismiss();
      toast({
        variant: 'destructive',
        title: formatMessage(muted ? MESSAGES.unblockFailed : MESSAGES.blockFailed),
        description: (error instanceof Error && error.message) || formatMessage(MESSAGES.updateFailed),
      });
    }
  };
  return {
    muted,
    canMute,
    pending: block.isPending || unblock.isPending,
    label: formatMessage(muted ? MESSAGES.unblock : MESSAGES.block),
    toggle,
  };
}
