import type { EventId } from '#src/core/contracts/ids.ts';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { getOutboxEntry, removeOutboxEntry, unsignedEditOf } from '../outbox/channel-outbox.ts';
import { removeChannelRow } from './channel-rows.ts';
import { useChannelSender } from './use-channel-sender.ts';

const loadRetry = lazyModule('page', () => import('./retry-channel-message.ts'));
const loadDeletion = lazyModule('page', () => import('./delete-channel-message.ts'));
const loadWithdrawal = lazyModule('page', () => import('./withdraw-message.ts'));

const TEXTS = messageDescriptorMap({
  unavailable: { id: 'useChannelSendRetry.unavailable', defaultMessage: 'Channel unavailable' },
  notSent: { id: 'useChannelSendRetry.notSent', defaultMessage: "The message still can't be sent" },
});

export interface ChannelSendRetry {
  readonly retry: (rumorId: EventId) => Promise<void>;
  /** Discards a message that was never sent, or its edit. */
  readonly discard: (rumorId: EventId) => void;
  /** If this fails, the message reappears and the reason is shown. */
  readonly deleteMessage: (rumorId: EventId) => void;
  /** Rejects with the reason if the message couldn't be deleted. */
  readonly deleteMessageWithResult: (rumorId: EventId, fromStore?: boolean) => Promise<void>;
}

/** Actions for messages that failed to be sent or should be deleted. */
export function useChannelSendRetry(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
): ChannelSendRetry {
  const sender = useChannelSender(community, channel);
  const deleteMessageWithResult = async (rumorId: EventId, fromStore = false) => {
    if (!sender) throw new Error(translate(TEXTS.unavailable));
    const { deleteChannelMessage } = await loadDeletion();
    await deleteChannelMessage(sender, rumorId, fromStore);
  };
  const discard = (messageId: EventId) => {
    if (!sender) return;
    const rumorId = unsignedEditOf(messageId) ?? messageId;
    removeChannelRow(sender.queryClient, sender.channel.idHex, rumorId);
    removeOutboxEntry(rumorId);
    loadWithdrawal()
      .then(({ withdrawMessage }) => withdrawMessage(sender.community.idHex, sender.channel.idHex, rumorId))
      .catch(() => {}); // It reappears and can be discarded again.
  };
  return {
    retry: async (rumorId) => {
      try {
        if (sender) await (await loadRetry()).retryChannelMessage(sender, unsignedEditOf(rumorId) ?? rumorId);
      } catch (error) {
        toastFailure(translate(TEXTS.notSent), error);
      }
    },
    discard,
    deleteMessage: (rumorId) => {
      const entry = getOutboxEntry(rumorId);
      // An unsigned message was never sent, so no deletion has to be signed.
      if (entry && !entry.wrap) return discard(rumorId);
      loadDeletion()
        .then(({ deleteOrToast }) => sender && deleteOrToast(sender, rumorId))
        .catch(() => {}); // If the code can't be loaded, the message stays.
    },
    deleteMessageWithResult,
  };
}
