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

/** Where what is written goes, and what its composers offer. */
export interface ConversationWriting
  extends ChatPlace, Pick<ChatComposerProps, 'autoFocus' | 'draftScope' | 'onLeave' | 'onTyping' | 'placeholder'> {
  /** Rejects when the message could not be handed over; its text then comes back into the composer. */
  readonly send: (content: string, tags: string[][], replyTo: ReplyTarget | undefined) => Promise<void>;
  /** False where a message can't name the one that it answers. */
  readonly canAnswer?: boolean | undefined;
  /** Asked before the transport's own. */
  readonly canSend?: (() => string | undefined) | undefined;
  /** How the phone's share sheet shows the conversation once something was sent there. Private ones say nothing. */
  readonly shareAs?: Omit<ShareSentEntry, 'sentAt'> | undefined;
}

/** How a thread differs that began elsewhere, such as with an issue of a repository. */
export interface ThreadLook {
  readonly place: ChatPlace;
  readonly transport: TimelineTransport;
  readonly canWrite: boolean;
  readonly title: string;
  readonly placeholder: string;
  /** For those who can't write. */
  readonly readOnlyNotice: ReactNode;
  readonly rootHeader: ReactNode;
  readonly rootReadOnly: true;
  readonly nestedReplies: false;
  readonly messageActions: NonNullable<ConversationProps['messageActions']>;
  readonly messageLook: NonNullable<ConversationProps['messageLook']>;
}

/** A conversation whose messages begin threads. */
export interface ConversationThreads {
  /** Nothing for a thread of the conversation's own. */
  readonly lookOf?: ((rootId: string) => ThreadLook | undefined) | undefined;
  /** The thread that the address names. It can be older than everything that is loaded. */
  readonly rootId: string | undefined;
  /** Told how far a thread has been read. */
  readonly onRead: (rootId: string, newestSecs: number) => void;
}

/** What a kind of chat shows at its messages beside what every kind shows. */
export interface MessageLook extends Pick<
  ChatMessageProps,
  'identityOverride' | 'nameBadge' | 'heading' | 'highlight' | 'knownCommands' | 'mentionHighlight' | 'permalink'
> {
  /** It stays as it is: nobody can edit or delete it. */
  readonly isFixed?: boolean;
  /** False for a message that stands in the conversation but was written elsewhere. */
  readonly canPin?: boolean;
}

/** What stands around a message, such as a band that it shares with its neighbours. */
export interface MessageSurroundings {
  /** Draws the row that it is given and more, or leaves it out. */
  readonly draw: (row: ReactNode) => ReactNode;
  /** A new group of rows begins here: the message names its author, also when the one above is by the same person. */
  readonly beginsGroup?: boolean;
}

export interface ConversationProps extends Pick<
  MessageTimelineProps,
  'beginning' | 'emptyState' | 'entries' | 'newDividerId' | 'syncFailed' | 'syncing'
> {
  /** Names the conversation: another one begins anew. */
  readonly id: string | undefined;
  /** Its address, without a message or a thread in it. */
  readonly room: AppRoute;
  /** Which message is looked for here, and whether it is now. */
  readonly focus?: Pick<MessageFocusOptions, 'enabled' | 'messageId' | 'scope'>;
  readonly transport: TimelineTransport;
  /** Replies in threads too, where they are not among those of the list. */
  readonly allMessages?: readonly TimelineMessage[] | undefined;
  /** Missing while nobody knows yet where messages go. */
  readonly writing: ConversationWriting | undefined;
  readonly threads?: ConversationThreads | undefined;
  /** Who is typing, as a `TypingIndicator`. */
  readonly typing?: ReactNode;
  /** Above the messages; a thread has its own. */
  readonly header?: ReactNode;
  /** What somebody has searched for and found. It lies over the messages and the composer, which stay as they are. */
  readonly found?: ReactNode;
  readonly aboveComposer?: ReactNode;
  /** Says why nobody can write here now. */
  readonly insteadOfComposer?: ReactNode;
  /** They come first in the menus of a message, in threads too. */
  readonly messageActions?: ((message: TimelineMessage) => readonly MessageAction[]) | undefined;
  /** For messages that are drawn in a way of their own; nothing for all others. `propsOf` tells what can be done with it. */
  readonly renderMessage?:
    | ((message: TimelineMessage, continuation: boolean, propsOf: () => ConversationMessageProps) => ReactNode)
    | undefined;
  /** Nothing for messages that stand alone. In threads nothing stands around any. */
  readonly aroundMessage?: ((message: TimelineMessage) => MessageSurroundings | undefined) | undefined;
  /** The same values while the message is the same, or its row draws again. */
  readonly messageLook?: ((message: TimelineMessage) => MessageLook) | undefined;
}
