import { MessageSquareText, Waypoints } from 'lucide-react';
import type { ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { TOPIC_TEXTS } from './topic-messages.ts';
import { messageChannelId, messageTopics } from './topic-moves.ts';
import { useTopicMoves } from './use-topic-moves.ts';
import { useTopics } from './use-topics.ts';

const MESSAGES = messageDescriptorMap({
  current: { id: 'topics.current', defaultMessage: 'Assigned topics' },
  origin: { id: 'topics.origin', defaultMessage: 'Original topic' },
  original: { id: 'topics.originalMessage', defaultMessage: 'Open original message' },
});

export interface MessageTopicsDialogProps {
  readonly message: TimelineMessage;
  readonly onClose: () => void;
}

/** Shows a message's topics, and the channel in which it was written. */
export function MessageTopicsDialog({ message, onClose }: MessageTopicsDialogProps) {
  const { formatMessage } = useAppIntl();
  const { channels, community, openMessage } = useCommunityPage();
  const { moves } = useTopicMoves(community, channels);
  const { pathOf } = useTopics();
  const title = formatMessage(TOPIC_TEXTS.details);
  const source = messageChannelId(message);
  const topics = messageTopics(message, moves);
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <ChromeDialogContent title={title} aria-describedby={undefined}>
        <ChromeDialogHeader icon={<Waypoints />} title={title} />
        <dl className="grid gap-3">
          <Entry name={formatMessage(MESSAGES.current)}>
            {topics.map((id) => (
              <p key={id}>{pathOf(id)}</p>
            ))}
          </Entry>
          {source && !topics.includes(source) && <Entry name={formatMessage(MESSAGES.origin)}>{pathOf(source)}</Entry>}
        </dl>
        {source && (
          <Button
            icon={<MessageSquareText />}
            className="mt-4 w-full"
            onClick={() => {
              onClose();
              openMessage(source, message);
            }}
          >
            {formatMessage(MESSAGES.original)}
          </Button>
        )}
      </ChromeDialogContent>
    </Dialog>
  );
}

const Entry = ({ children, name }: { readonly name: string; readonly children: ReactNode }) => (
  <div>
    <dt className="text-sm text-muted-foreground">{name}</dt>
    <dd className="wrap-anywhere">{children}</dd>
  </div>
);
