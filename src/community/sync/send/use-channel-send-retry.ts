import type { EventId } from '#src/core/contracts/ids.ts';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { removeOutboxEntry } from '../outbox/channel-outbox.ts';
import { removeChannelRow } from './channel-rows.ts';
import { useChannelSender } from './use-channel-sender.ts';

const loadRetry = lazyModule('page', () => import('./retry-channel-message.ts'));
const loadDeletion = lazyModule('page', () => import('./delete-channel-message.ts'));
const loadRemoval = lazyModule('page', () => import('../store/remove-rumors.ts'));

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
  return {
    retry: async (rumorId) => {
      try {
        if (sender) await (await loadRetry()).retryChannelMessage(sender, rumorId);
      } catch (error) {
        toastFailure(translate(TEXTS.notSent), error);
      }
    },
    discard: (rumorId) => {
      if (!sender) return;
      removeChannelRow(sender.queryClient, sender.channel.idHex, rumorId);
      removeOutboxEntry(rumorId);
      loadRemoval()
        .then(({ removeStoredRumors }) => removeStoredRumors(sender.community.idHex, [rumorId]))
        .catch(() => {}); // It shows again, and can be discarded again.
    },
    deleteMessage: (rumorId) =>
      void loadDeletion()
        .then(({ deleteOrTell }) => sender && deleteOrTell(sender, rumorId))
        .catch(() => {}), // Without its code the message just stays.
    deleteMessageWithResult,
  };
}
