import type { ReactNode } from 'react';
import type { ShareSentEntry } from '#src/media/device/recent-share-targets.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import type { ChatComposerProps } from '../composer/chat-composer.tsx';
import type { ChatPlace } from '../composer/types.ts';
import type { ReplyTarget, TimelineMessage, TimelineTransport } from '../timeline/fold/types.ts';
import type { MessageTimelineProps } from '../timeline/list/message-timeline.tsx';
import type { MessageFocusOptions } from '../timeline/list/page/use-message-focus.ts';
import type { ChatMessageProps, MessageAction } from '../timeline/message/types.ts';
import type { ConversationMessageProps } from './conversation-message.tsx';

/** Where the composers of a conversation send messages, and what they offer. */
export interface ConversationWriting
  extends ChatPlace, Pick<ChatComposerProps, 'autoFocus' | 'draftScope' | 'onLeave' | 'onTyping' | 'placeholder'> {
  /** Rejects if the message couldn't be handed over. Its text is then restored in the composer. */
  readonly send: (content: string, tags: string[][], replyTo: ReplyTarget | undefined) => Promise<void>;
  /** False if messages can't refer to the one that they reply to. */
  readonly canAnswer?: boolean | undefined;
  /** Called before the transport's own `canSend`. */
  readonly canSend?: (() => string | undefined) | undefined;
  /**
   * How the system's share sheet shows the conversation after something was sent there. Omitted for private
   * conversations.
   */
  readonly shareAs?: Omit<ShareSentEntry, 'sentAt'> | undefined;
}

/** How a thread differs that belongs to something else, such as an issue of a repository. */
export interface ThreadOverrides {
  readonly place: ChatPlace;
  readonly transport: TimelineTransport;
  readonly canWrite: boolean;
  readonly title: string;
  readonly placeholder: string;
  /** Shown to users who can't write. */
  readonly readOnlyNotice: ReactNode;
  readonly rootHeader: ReactNode;
  readonly rootReadOnly: true;
  readonly nestedReplies: false;
  readonly messageActions: NonNullable<ConversationProps['messageActions']>;
  readonly messageExtras: NonNullable<ConversationProps['messageExtras']>;
}

/** For conversations with threads. */
export interface ConversationThreads {
  /** Returns `undefined` for an ordinary thread of the conversation. */
  readonly overridesOf?: ((rootId: string) => ThreadOverrides | undefined) | undefined;
  /** Returns `undefined` for messages that aren't posts. */
  readonly titleOf?: ((root: TimelineMessage) => string | undefined) | undefined;
  /** The thread named by the URL. It can be older than all loaded messages. */
  readonly rootId: string | undefined;
  /** Called with how far a thread has been read. */
  readonly onRead: (rootId: string, newestSecs: number) => void;
}

/** What a kind of chat adds to its messages. */
export interface MessageExtras extends Pick<
  ChatMessageProps,
  'identityOverride' | 'nameBadge' | 'heading' | 'highlight' | 'knownCommands' | 'mentionHighlight' | 'permalink'
> {
  /** Nobody can edit or delete the message. */
  readonly isFixed?: boolean;
  /** False for a message that was written elsewhere and is only shown in this conversation. */
  readonly canPin?: boolean;
}

/** Elements around a message, such as a band that it shares with its neighbours. */
export interface MessageSurroundings {
  /** Renders the given row with its surroundings, or omits it. */
  readonly draw: (row: ReactNode) => ReactNode;
  /** Starts a new group of rows: the message shows its author even if the previous one has the same author. */
  readonly beginsGroup?: boolean;
}

export interface ConversationProps extends Pick<
  MessageTimelineProps,
  'beginning' | 'emptyState' | 'entries' | 'newDividerId' | 'syncFailed' | 'syncing'
> {
  /** Identifies the conversation. A new ID resets the component. */
  readonly id: string | undefined;
  /** The conversation's route, without a message or a thread. */
  readonly room: AppRoute;
  /** Which message to look for here, and whether to do so now. */
  readonly focus?: Pick<MessageFocusOptions, 'enabled' | 'messageId' | 'scope'>;
  readonly transport: TimelineTransport;
  /** Includes replies in threads if the list doesn't show them. */
  readonly allMessages?: readonly TimelineMessage[] | undefined;
  /** `undefined` until it is known where messages are sent. */
  readonly writing: ConversationWriting | undefined;
  readonly threads?: ConversationThreads | undefined;
  /** A `TypingIndicator`. */
  readonly typing?: ReactNode;
  /** Shown above the messages. Threads have their own header. */
  readonly header?: ReactNode;
  /** Search results, which cover the messages and the composer without changing them. */
  readonly found?: ReactNode;
  readonly aboveComposer?: ReactNode;
  /** Replaces the composer, and explains why the user can't write. */
  readonly insteadOfComposer?: ReactNode;
  /** Shown first in the menus of a message, in threads too. */
  readonly messageActions?: ((message: TimelineMessage) => readonly MessageAction[]) | undefined;
  /**
   * Renders messages that need a component of their own, and returns `undefined` for all others. `propsOf` returns the
   * available actions.
   */
  readonly renderMessage?:
    | ((message: TimelineMessage, continuation: boolean, propsOf: () => ConversationMessageProps) => ReactNode)
    | undefined;
  /** Returns `undefined` for messages without surroundings. Not used in threads. */
  readonly aroundMessage?: ((message: TimelineMessage) => MessageSurroundings | undefined) | undefined;
  /** Must return the same values while the message is unchanged, or its row renders again. */
  readonly messageExtras?: ((message: TimelineMessage) => MessageExtras) | undefined;
}
