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

/** How to show a person without a profile, such as a nearby mesh peer. */
export interface DisplayIdentity {
  readonly name: string;
  readonly color?: string;
  /** Distinguishes two peers with the same name. */
  readonly suffix?: string;
  /** This is the user's own name. */
  readonly isReader?: boolean;
}

/** The bridge through which a message arrived. */
export interface BridgedLabel {
  readonly marker: string;
  readonly label: string;
  readonly url?: string;
  readonly host?: string;
}

/** One entry of a message's menus. */
export interface MessageAction extends MenuAction {
  readonly destructive?: boolean;
  /** List the action under moderation. */
  readonly moderation?: boolean;
  /** List the action under advanced actions. */
  readonly advanced?: boolean;
  readonly disabled?: boolean;
}

/** All properties except `event` are optional. Without its callback, an action isn't offered. */
export interface ChatMessageProps {
  readonly event: TimelineMessage;
  /** The unsigned message inside an encrypted event. */
  readonly rumor?: TimelineMessage | undefined;
  readonly canWrite?: boolean;
  readonly noReactions?: boolean | undefined;
  readonly canModerate?: boolean;
  /** The timeline groups the message with the one above. */
  readonly continuation?: boolean;
  /** For authors without a profile. */
  readonly identityOverride?: DisplayIdentity | undefined;
  readonly nameBadge?: ReactNode;
  readonly heading?: ReactNode;
  /** A `ReplyContextLine` or a `MissingParentLine`. */
  readonly replyContext?: ReactNode;
  readonly sendStatus?: 'pending' | 'failed' | undefined;
  readonly reactions?: MessageReactions | undefined;
  readonly zaps?: MessageZaps | undefined;
  /** The votes of a poll, and the function to vote. */
  readonly poll?: MessagePoll | undefined;
  /** The calendar event that the message announces. */
  readonly calendar?: MessageCalendar | undefined;
  readonly isPinned?: boolean;
  /** Highlight messages that mention the user. */
  readonly mentionHighlight?: boolean;
  /** The message mentions everyone, and its author is allowed to. */
  readonly everyoneMention?: boolean;
  /** The search term to highlight. */
  readonly highlight?: string | undefined;
  readonly knownCommands?: ReadonlySet<string> | undefined;
  readonly replyCount?: number;
  /** Newest first. */
  readonly threadParticipants?: readonly string[];
  /** Unix seconds. */
  readonly lastReplyAt?: number | undefined;
  /** The conversation's route, from which the link to the message is built. */
  readonly permalink?: AppRoute | undefined;
  readonly isEditing?: boolean;
  /** `editText` of `useChatEditing`, for the message being edited. */
  readonly editText?: string | undefined;
  /** This message is the one in the chat that is being acted on. */
  readonly active?: boolean;

  // Callbacks receive the message, so that a chat can pass the same functions to all rows, which then needn't render
  // again.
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
  readonly onRetry?: ((message: TimelineMessage) => void) | undefined;
  readonly onDiscard?: ((id: string) => void) | undefined;
}
