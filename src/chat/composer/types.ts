import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import type { NewPoll, ReplyTarget } from '#src/chat/timeline/fold/types.ts';
import type { SlashCommandAction } from '../timeline/panels/slash/slash-commands.ts';
import type { MentionableRole, NamedPeer } from './complete/mention-autocomplete.tsx';
import type { AttachOffers } from './panels/attach-button.tsx';

/** What a conversation provides to all its composers, including those of threads. */
export interface ChatPlace {
  /** The chat's relay, if it has exactly one. Replies name it. */
  readonly relayUrl?: RelayUrl | undefined;
  readonly groupId: string;
  readonly mentionPubkeys?: readonly string[] | undefined;
  /** People without a profile. If these are the only ones to mention, `mentionPubkeys` is an empty list. */
  readonly mentionPeers?: readonly NamedPeer[] | undefined;
  /**
   * Files can be attached. They are encrypted if the messages are, and their servers may delete them together with the
   * messages.
   */
  readonly attachments?:
    | {
        readonly isEncrypted: boolean;
        readonly lifetimeSecs: number;
        /** Why the user can't attach files. What else the chat offers stays available. */
        readonly refusal?: string | undefined;
      }
    | undefined;
  /** What the chat can attach beside files, such as polls and apps. */
  readonly offers?: AttachOffers | undefined;
  /**
   * The bots among these people offer their commands, which are read from these relays. In a direct chat with a bot,
   * commands need no tag to address it.
   */
  readonly bots?: {
    readonly pubkeys: readonly string[];
    readonly relays?: readonly string[] | undefined;
    readonly isDirect?: boolean;
  };
  /** The user may moderate others here, including by commands. */
  readonly canModerate?: boolean | undefined;
  /** Performs the actions of slash commands. If undefined, these commands are plain text. */
  readonly onSlashAction?: ((action: SlashCommandAction) => void | Promise<void>) | undefined;
  /** The only commands of this chat. Other built-in commands are rejected instead of being sent as text. */
  readonly commands?: { readonly names: ReadonlySet<string>; readonly refusal: MessageDescriptor } | undefined;
}

/** How to write messages in a chat. */
export interface ChatWriting extends ChatPlace {
  /** Sends the message. If this rejects, the composer reports the error and restores the text. */
  readonly sendOverride: (content: string, tags: string[][]) => Promise<void>;
  /** The message is encrypted, so its tags must not reveal anything outside it. */
  readonly sealed?: boolean | undefined;
  /** Returns the reason why messages can't be sent now, if any. */
  readonly canSend?: (() => string | undefined) | undefined;
  /** Polls are only offered if this is defined. */
  readonly sendPoll?: ((poll: NewPoll) => Promise<void>) | undefined;
  /** Most recent authors first. */
  readonly recentAuthors?: (() => readonly string[]) | undefined;
  readonly replyTo?: ReplyTarget | undefined;
  readonly onSent?: (() => void) | undefined;
  readonly canMentionEveryone?: boolean | undefined;
  readonly mentionRoles?: readonly MentionableRole[] | undefined;
}
