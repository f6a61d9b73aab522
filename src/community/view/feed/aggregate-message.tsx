import { MessageCircle } from 'lucide-react';
import type { MouseEvent } from 'react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { ChatMessage } from '#src/chat/timeline/message/chat-message.tsx';
import { ReplyParentPreview } from '#src/chat/timeline/message/reply-parent-preview.tsx';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { mayMentionEveryone } from '#src/community/protocol/rules/everyone-mentions.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '../community-page.ts';
import { JUMP_BUTTON } from './jump-attribute.ts';

const JUMP = { id: 'tavrinePage.aggregate.jump', defaultMessage: 'Jump to this message' };
const CHAT = { id: 'ostrel.chat', defaultMessage: 'Chat' };
const UNKNOWN = { id: 'tavrinePage.unknownChannel', defaultMessage: 'unknown channel' };

/** What does something of its own when it is clicked. */
const CONTROLS = 'a, button, input, textarea, select, summary, [role^=menu], [role=dialog], [role=listbox]';

export interface AggregateMessageProps {
  readonly message: TimelineMessage;
  /** What it answers, or the first message of its thread. */
  readonly answeredId?: string | undefined;
  readonly answered?: TimelineMessage | undefined;
  readonly onJumpToAnswered?: (() => void) | undefined;
  readonly highlight?: string | undefined;
  /** Missing for a channel that can't be opened. */
  readonly onJump?: (() => void) | undefined;
}

/** A message away from its conversation: it can be read, and leads there. */
export function AggregateMessage(props: AggregateMessageProps) {
  const { answered, answeredId, highlight, message, onJump, onJumpToAnswered = () => {} } = props;
  const { formatMessage } = useAppIntl();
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
  if (!onJump) return row;
  const onClick = ({ target }: MouseEvent) => {
    if (target instanceof Element && !target.closest(CONTROLS)) onJump();
  };
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- the button does the same
    <div onClick={onClick} className="relative cursor-pointer">
      {row}
      <button
        type="button"
        onClick={onJump}
        {...{ [JUMP_BUTTON]: '' }}
        className={cn(buttonClass({ size: 'small' }), 'absolute! end-4 top-1 not-focus-visible:sr-only')}
      >
        {formatMessage(JUMP)}
      </button>
    </div>
  );
}

export function ChannelHeading({ channel }: { readonly channel: CommunityChannel | undefined }) {
  const { formatMessage } = useAppIntl();
  const isMain = channel?.idHex === MAIN_CHANNEL_ID;
  return (
    <h2 className="mt-5 flex items-center gap-1.5 px-4 text-sm font-medium text-muted-foreground swipes:px-3">
      {isMain ? (
        <MessageCircle aria-hidden className="size-4" />
      ) : (
        <ChannelGlyph isPrivate={channel?.isPrivate} view={channel?.view} className="size-4" />
      )}
      {isMain ? formatMessage(CHAT) : (channel?.name ?? formatMessage(UNKNOWN))}
    </h2>
  );
}
