import { Hash } from 'lucide-react';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { RowBlocks } from '#src/shell/ui/row-blocks.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { messageChannelId } from '../topics/topic-moves.ts';
import { useTopics } from '../topics/use-topics.ts';
import { messagePreviewText } from './message-preview-text.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'dialogs.taggedMessages', defaultMessage: 'Messages with this hashtag' },
  none: { id: 'dialogs.noTaggedMessages', defaultMessage: 'No matching messages in loaded history.' },
  attachment: { id: 'dialogs.taggedAttachment', defaultMessage: 'Attachment' },
  statsNote: {
    id: 'topics.statsNote',
    defaultMessage: 'Activity reflects available message history on this device.',
  },
});

const ROW_HEIGHT = '3.375rem';

export interface HashtagMessageListProps {
  readonly messages: readonly TimelineMessage[];
  /** Called before a message is opened. */
  readonly onLeave?: () => void;
}

/** The loaded messages with a hashtag, newest first. */
export function HashtagMessageList({ messages, onLeave }: HashtagMessageListProps) {
  const { formatMessage } = useAppIntl();
  const { openMessage } = useCommunityPage();
  return (
    <section aria-labelledby="tagged-messages" className="grid gap-2">
      <h3 id="tagged-messages" className="flex items-center gap-1.5 text-sm font-medium">
        <Hash aria-hidden className="size-4" />
        {formatMessage(MESSAGES.title)}
      </h3>
      {messages.length === 0 && <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.none)}</p>}
      <div>
        <RowBlocks items={messages} rowHeight={ROW_HEIGHT} rowsStay>
          {(message) => (
            <li key={message.id}>
              <HashtagMessageRow
                message={message}
                onOpen={() => {
                  onLeave?.();
                  openMessage(messageChannelId(message)!, message);
                }}
              />
            </li>
          )}
        </RowBlocks>
      </div>
      <p className="text-xs text-muted-foreground">{formatMessage(MESSAGES.statsNote)}</p>
    </section>
  );
}

interface HashtagMessageRowProps {
  readonly message: TimelineMessage;
  readonly onOpen: () => void;
}

function HashtagMessageRow({ message, onOpen }: HashtagMessageRowProps) {
  const { formatMessage } = useAppIntl();
  const { nameOf } = useTopics();
  const name = useDisplayName(message.pubkey, useAuthor(message.pubkey).data?.metadata);
  const place = nameOf(messageChannelId(message)!);
  return (
    <button
      type="button"
      onClick={onOpen}
      className="cut-sm grid w-full gap-0.5 px-2 py-1.5 text-start hover:bg-wash touch:min-h-11"
    >
      <span className="flex min-w-0 items-baseline gap-2 text-sm">
        <span className="truncate font-medium">{name}</span>
        <span className="flex-none text-xs text-muted-foreground">
          {place} · <ShortAge since={message.created_at} />
        </span>
      </span>
      <span className="line-clamp-2 text-sm wrap-anywhere text-muted-foreground">
        {messagePreviewText(message) || formatMessage(MESSAGES.attachment)}
      </span>
    </button>
  );
}
