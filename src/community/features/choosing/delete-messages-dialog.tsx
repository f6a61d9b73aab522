import { Trash2 } from 'lucide-react';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { canManageMessagesOf } from '#src/community/protocol/rules/channel-members.ts';
import { getOutboxEntry, outboxDisplayState } from '#src/community/sync/outbox/channel-outbox.ts';
import { deleteChannelMessage } from '#src/community/sync/send/delete-channel-message.ts';
import { useChannelSender } from '#src/community/sync/send/use-channel-sender.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useMessageTools } from '#src/community/view/message-tools.ts';
import { isChannelMessage, messageChannelId } from '../topics/topic-moves.ts';

const MESSAGES = messageDescriptorMap({
  title: {
    id: 'topics.deleteSelectedTitle',
    defaultMessage: '{count, plural, one {Delete # message?} other {Delete # messages?}}',
  },
  description: {
    id: 'chatMessage.deleteDescription',
    defaultMessage: "This can't be undone. Relays and clients that already have it may keep their copy.",
  },
  unavailable: {
    id: 'topics.deleteSelectionUnavailable',
    defaultMessage:
      "Some selected messages are unavailable, still sending, or you don't have permission to delete them.",
  },
  failed: {
    id: 'topics.deleteSelectionFailed',
    defaultMessage: "Some messages couldn't be deleted. They remain selected; try again.",
  },
});
/** How many deletions run concurrently. */
const AT_ONCE = 4;

export interface DeleteMessagesDialogProps {
  readonly messages: readonly TimelineMessage[];
  readonly onClose: () => void;
}

/**
 * Confirms the deletion of several messages, also from different channels. Those that couldn't be deleted stay
 * selected.
 */
export function DeleteMessagesDialog({ messages, onClose }: DeleteMessagesDialogProps) {
  const { formatMessage } = useAppIntl();
  const { channels, community, control, me } = useCommunityPage();
  const { choose } = useMessageTools();
  const sender = useChannelSender(community, channels[0]);
  const { isRunning, run } = useRun(formatMessage(MESSAGES.failed));
  const channelOf = (message: TimelineMessage) => channels.find(({ idHex }) => idHex === messageChannelId(message));
  const mayDelete = (message: TimelineMessage): boolean => {
    const channel = channelOf(message);
    if (!me || !control || !channel || !isChannelMessage(message)) return false;
    if (message.pubkey !== me) return canManageMessagesOf(control, me, message.pubkey as Pubkey, channel.idHex);
    const entry = getOutboxEntry(message.id as EventId);
    return !entry || outboxDisplayState(entry) === undefined;
  };
  const isPossible = sender !== undefined && messages.length > 0 && messages.every(mayDelete);
  const deleteOne = async (message: TimelineMessage) => {
    const channel = channelOf(message);
    if (sender && channel) await deleteChannelMessage({ ...sender, channel }, message.id as EventId, true);
  };
  const submit = () =>
    run(async () => {
      const failed = await deleteAll(messages, deleteOne);
      onClose();
      choose?.(failed.length > 0 ? new Map(failed.map((message) => [message.id, message])) : undefined);
      if (failed.length > 0) toast({ title: formatMessage(MESSAGES.failed), variant: 'destructive' });
    });
  const title = formatMessage(MESSAGES.title, { count: messages.length });
  return (
    <Dialog open onOpenChange={(open) => !open && !isRunning && onClose()}>
      <ChromeDialogContent title={title}>
        <ChromeDialogHeader
          icon={<Trash2 />}
          tone="destructive"
          title={title}
          description={formatMessage(isPossible || isRunning ? MESSAGES.description : MESSAGES.unavailable)}
        />
        <ChromeDialogFooter>
          <Button variant="ghost" disabled={isRunning} onClick={onClose}>
            {formatMessage(COMMON_MESSAGES.cancel)}
          </Button>
          <Button
            variant="destructive"
            busy={isRunning}
            disabled={!isPossible && !isRunning}
            onClick={() => void submit()}
          >
            {formatMessage(COMMON_MESSAGES.delete)}
          </Button>
        </ChromeDialogFooter>
      </ChromeDialogContent>
    </Dialog>
  );
}

/** Resolves to the messages that couldn't be deleted. */
async function deleteAll(
  messages: readonly TimelineMessage[],
  deleteOne: (message: TimelineMessage) => Promise<void>,
): Promise<readonly TimelineMessage[]> {
  const failed: TimelineMessage[] = [];
  const waiting = [...messages];
  const work = async () => {
    for (let message = waiting.shift(); message; message = waiting.shift()) {
      const own = message;
      await deleteOne(own).catch(() => failed.push(own));
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, work));
  return failed;
}
