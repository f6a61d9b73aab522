import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import { deleteOutboxRecord, signedCopyForRetry } from '#src/core/publish/outbox.ts';
import type { PublishRequest } from '#src/core/publish/publish-event.ts';
import { useNostrPublish, useRepublish } from '#src/core/publish/use-nostr-publish.ts';
import { isSilence, relayRejectionText } from '#src/core/relay/relay-rejection-text.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { dateAfter } from '#src/chat/conversation/date-after.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { RoomState } from './types.ts';

const NOT_SENT = messageDescriptor({ id: 'chatComposer.messageNotSent', defaultMessage: 'Message not sent' });

export type GroupMessage = Pick<PublishRequest, 'kind' | 'content' | 'tags'>;

/**
 * Sends a message. Resolves as soon as it is signed and shown in the list, which then shows its status. Rejects only if
 * it wasn't signed.
 */
export function useSendToGroup(
  relayUrl: RelayUrl,
  groupId: string,
  room: Pick<RoomState, 'insertOptimistic' | 'latestSecs' | 'markFailed' | 'markSent'>,
): (message: GroupMessage) => Promise<void> {
  const { mutateAsync: publish } = useNostrPublish();
  const send = ({ tags = [], ...message }: GroupMessage) =>
    new Promise<void>((resolve, reject) => {
      let id: string | undefined;
      const isAddressed = tags.some(([name, value]) => name === 'h' && value === groupId);
      publish({
        ...message,
        tags: isAddressed ? tags : [['h', groupId], ...tags],
        created_at: dateAfter(room.latestSecs()),
        relay: relayUrl,
        onSigned(event) {
          id = event.id;
          room.insertOptimistic(event);
          resolve();
        },
      }).then(
        (event) => room.markSent(event.id),
        (error: unknown) => {
          if (id === undefined) return reject(error);
          room.markFailed(id);
          toastRefusal(error);
        },
      );
    });
  // Signers can be slow, so messages are signed one after another to keep their order.
  return (message) => runSerialByKey(`${relayUrl} ${groupId}`, () => send(message));
}

/** Sends a failed message again, with its original signature. */
export function useRetryInGroup(
  relayUrl: RelayUrl,
  room: Pick<RoomState, 'insertOptimistic' | 'markFailed' | 'markSent'>,
): (message: TimelineMessage) => Promise<void> {
  const { mutateAsync: republish } = useRepublish();
  return async (message) => {
    try {
      const event = await signedCopyForRetry(message);
      room.insertOptimistic(event);
      await republish({ event, relay: relayUrl });
      await deleteOutboxRecord(event.id).catch(() => {}); // Relays recognise duplicates by their id.
      room.markSent(event.id);
    } catch (error) {
      room.markFailed(message.id);
      toastRefusal(error);
    }
  };
}

/** Without a network, the message's status says enough. */
function toastRefusal(error: unknown): void {
  const cause = isPublishQueuedError(error) ? error.cause : error;
  if (isSilence(cause)) return;
  toast({ title: translate(NOT_SENT), description: relayRejectionText(cause), variant: 'destructive' });
}
