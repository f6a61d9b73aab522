import type { ReactNode } from 'react';
import type { MenuAction } from '#src/media/menu/chat-image-menu.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import type {
  MessageCalendar,
  MessagePoll,
  MessageReactions,
  MessageZaps,
  ReplyTarget,
  TimelineMessage,
} from '#src/chat/timeline/fold/types.ts';

/** How somebody without a profile is shown, such as a peer nearby. */
export interface DisplayIdentity {
  readonly name: string;
  readonly color?: string;
  /** Tells apart two peers of one name. */
  readonly suffix?: string;
  /** The reader is known by this name. */
  readonly isReader?: boolean;
}

/** The bridge that a message came through. */
export interface BridgedLabel {
  readonly marker: string;
  readonly label: string;
  readonly url?: string;
  readonly host?: string;
}

/** One entry of a message's menus. */
export interface MessageAction extends MenuAction {
  readonly destructive?: boolean;
  /** Stands among what can be done against a message or its author. */
  readonly moderation?: boolean;
  /** For the few who look behind the messages. */
  readonly advanced?: boolean;
  readonly disabled?: boolean;
}

/** All but `event` may be left out. What a callback is missing for is not offered. */
export interface ChatMessageProps {
  readonly event: TimelineMessage;
  /** The unsigned message inside an encrypted one. */
  readonly rumor?: TimelineMessage | undefined;
  readonly canWrite?: boolean;
  readonly canModerate?: boolean;
  /** Goes on in the group above, as far as the timeline knows. */
  readonly continuation?: boolean;
  /** For somebody without a profile. */
  readonly identityOverride?: DisplayIdentity | undefined;
  readonly nameBadge?: ReactNode;
  readonly heading?: ReactNode;
  /** A `ReplyContextLine` or a `MissingParentLine`. */
  readonly replyContext?: ReactNode;
  readonly sendStatus?: 'pending' | 'failed' | undefined;
  readonly reactions?: MessageReactions | undefined;
  readonly zaps?: MessageZaps | undefined;
  /** The votes of a poll, and the way to give one. */
  readonly poll?: MessagePoll | undefined;
  /** The event that it announces. */
  readonly calendar?: MessageCalendar | undefined;
  readonly isPinned?: boolean;
  /** Mentions of the reader stand out. */
  readonly mentionHighlight?: boolean;
  /** The message mentions everyone, and its author may. */
  readonly everyoneMention?: boolean;
  /** A word that was searched for. */
  readonly highlight?: string | undefined;
  readonly knownCommands?: ReadonlySet<string> | undefined;
  readonly replyCount?: number;
  /** The newest first. */
  readonly threadParticipants?: readonly string[];
  /** Unix seconds. */
  readonly lastReplyAt?: number | undefined;
  /** The conversation; the message's own link is made of it. */
  readonly permalink?: AppRoute | undefined;
  readonly isEditing?: boolean;
  /** `editText` of `useChatEditing`, for the message being edited. */
  readonly editText?: string | undefined;
  /** The one message of the chat view that is being acted on. */
  readonly active?: boolean;

  // Each gets the message, so that a chat view can hand over one function for all of them and rows stay as they are.
  readonly onToggleActive?: ((id: string) => void) | undefined;
  readonly onReply?: ((target: ReplyTarget) => void) | undefined;
  readonly onOpenThread?: ((message: TimelineMessage) => void) | undefined;
  readonly onForward?: ((message: TimelineMessage) => void) | undefined;
  readonly onZap?: ((message: TimelineMessage) => void) | undefined;
  readonly onEdit?: ((message: TimelineMessage) => void) | undefined;
  readonly onEditSubmit?: ((message: TimelineMessage, text: string) => void) | undefined;
  readonly onEditCancel?: (() => void) | undefined;
  readonly onTogglePin?: ((message: TimelineMessage) => void | Promise<void>) | undefined;
  readonly onDelete?: ((message: TimelineMessage) => void) | undefined;
  readonly onJump?: ((message: TimelineMessage) => void) | undefined;
  readonly onRetry?: ((message: TimelineMessage) => void) | undefined;
  readonly onDiscard?: ((id: string) => void) | undefined;
}
