import type { EventId } from '#src/core/contracts/ids.ts';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { getOutboxEntry, removeOutboxEntry } from '../outbox/channel-outbox.ts';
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
  /** Drops a message that was never sent. */
  readonly discard: (rumorId: EventId) => void;
  /** The message comes back when that fails, and the person hears why. */
  readonly deleteMessage: (rumorId: EventId) => void;
  /** Fails with the reason when the message is still there. */
  readonly deleteMessageWithResult: (rumorId: EventId, fromStore?: boolean) => Promise<void>;
}

/** What can be done with messages of a channel that did not get out, or should not have. */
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
  const discard = (rumorId: EventId) => {
    if (!sender) return;
    removeChannelRow(sender.queryClient, sender.channel.idHex, rumorId);
    removeOutboxEntry(rumorId);
    loadWithdrawal()
      .then(({ withdrawMessage }) => withdrawMessage(sender.community.idHex, sender.channel.idHex, rumorId))
      .catch(() => {}); // It shows again, and can be discarded again.
  };
  return {
    retry: async (rumorId) => {
      try {
        if (sender) await (await loadRetry()).retryChannelMessage(sender, rumorId);
      } catch (error) {
        toastFailure(translate(TEXTS.notSent), error);
      }
    },
    discard,
    deleteMessage: (rumorId) => {
      const entry = getOutboxEntry(rumorId);
      // Nobody has it while it waits for its signature, so there is nothing to sign a deletion for.
      if (entry && !entry.wrap) return discard(rumorId);
      loadDeletion()
        .then(({ deleteOrTell }) => sender && deleteOrTell(sender, rumorId))
        .catch(() => {}); // Without its code the message just stays.
    },
    deleteMessageWithResult,
  };
}
