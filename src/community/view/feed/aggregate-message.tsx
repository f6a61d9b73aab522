import { MessageCircle } from 'lucide-react';
import type { ReactNode } from 'react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { ChatMessage } from '#src/chat/timeline/message/chat-message.tsx';
import { ReplyParentPreview } from '#src/chat/timeline/message/reply-parent-preview.tsx';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { mayMentionEveryone } from '#src/community/protocol/rules/everyone-mentions.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '../community-page.ts';
import { useChannelNames } from '../channel/use-channel-names.ts';
import { JumpTo } from './jump-to.tsx';

const UNKNOWN = { id: 'tavrinePage.unknownChannel', defaultMessage: 'unknown channel' };

export interface AggregateMessageProps {
  readonly message: TimelineMessage;
  /** Id of the message it replies to, or of the first message in its thread. */
  readonly answeredId?: string | undefined;
  readonly answered?: TimelineMessage | undefined;
  readonly onJumpToAnswered?: (() => void) | undefined;
  readonly highlight?: string | undefined;
  /** Omitted if the channel can't be opened. */
  readonly onJump?: (() => void) | undefined;
}

/** A message shown outside its conversation. It is read-only and links to its position there. */
export function AggregateMessage(props: AggregateMessageProps) {
  const { answered, answeredId, highlight, message, onJump, onJumpToAnswered = () => {} } = props;
  const { control } = useCommunityPage();
  const { content, pubkey } = message;
  const row = (
    <ChatMessage
      event={message}
      rumor={message}
      everyoneMention={
        control !== undefined && mayMentionEveryone(content, control.roster, control.ownerHex, pubkey as Pubkey)
      }
      highlight={highlight}
      replyContext={
        answeredId && <ReplyParentPreview parentId={answeredId} parent={answered} onJump={onJumpToAnswered} />
      }
    />
  );
  return onJump ? <JumpTo onJump={onJump}>{row}</JumpTo> : row;
}

export interface ChannelHeadingProps {
  readonly channel: CommunityChannel | undefined;
  /** Shown after the name, such as a dot for unread messages. */
  readonly mark?: ReactNode;
}

export function ChannelHeading({ channel, mark }: ChannelHeadingProps) {
  const { formatMessage } = useAppIntl();
  const nameOf = useChannelNames();
  const isMain = channel?.idHex === MAIN_CHANNEL_ID;
  return (
    <h2 className="mt-5 flex items-center gap-1.5 px-4 text-sm font-medium text-muted-foreground swipes:px-3">
      {isMain ? (
        <MessageCircle aria-hidden className="size-4" />
      ) : (
        <ChannelGlyph isPrivate={channel?.isPrivate} view={channel?.view} className="size-4" />
      )}
      {channel ? nameOf(channel) : formatMessage(UNKNOWN)}
      {mark}
    </h2>
  );
}
