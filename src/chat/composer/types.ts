import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import type { NewPoll, ReplyTarget } from '#src/chat/timeline/fold/types.ts';
import type { SlashCommandAction } from '../timeline/panels/slash/slash-commands.ts';
import type { MentionableRole, NamedPeer } from './complete/mention-autocomplete.tsx';
import type { AttachOffers } from './panels/attach-button.tsx';

/** What a kind of chat gives to every composer in it, also to those of threads. */
export interface ChatPlace {
  /** Where the chat lies, if that is one relay: answers name it. */
  readonly relayUrl?: string | undefined;
  readonly groupId: string;
  readonly mentionPubkeys?: readonly string[] | undefined;
  /** Those here who have no profile. Whoever offers only them gives an empty list of public keys. */
  readonly mentionPeers?: readonly NamedPeer[] | undefined;
  /** Files may be added, and are encrypted where the messages are. Their servers may forget them with the messages. */
  readonly attachments?: { readonly isEncrypted: boolean; readonly lifetimeSecs: number } | undefined;
  /** What the chat offers beside files, such as polls and apps. */
  readonly offers?: AttachOffers | undefined;
  /** Who among these people is a bot offers its commands, which these relays know. A bot alone with the person needs no tag. */
  readonly bots?: {
    readonly pubkeys: readonly string[];
    readonly relays?: readonly string[] | undefined;
    readonly isDirect?: boolean;
  };
  /** The person may act on others here, also by commands. */
  readonly canModerate?: boolean | undefined;
  /** Does what a command asks of the chat: without it such commands are plain text. */
  readonly onSlashAction?: ((action: SlashCommandAction) => void | Promise<void>) | undefined;
  /** The only commands of the chat, where others of the program are refused and not sent as text. */
  readonly commands?: { readonly names: ReadonlySet<string>; readonly refusal: MessageDescriptor } | undefined;
}

/** How messages are written to a chat. */
export interface ChatWriting extends ChatPlace {
  /** Sends what was written. A failure is told here, and the text comes back. */
  readonly sendOverride: (content: string, tags: string[][]) => Promise<void>;
  /** The message travels encrypted, and nothing in its tags may lead out. */
  readonly sealed?: boolean | undefined;
  /** Why nothing can be sent now. */
  readonly canSend?: (() => string | undefined) | undefined;
  /** Polls are offered where there is a way to ask them. */
  readonly sendPoll?: ((poll: NewPoll) => Promise<void>) | undefined;
  /** Whoever wrote last comes first. */
  readonly recentAuthors?: (() => readonly string[]) | undefined;
  readonly replyTo?: ReplyTarget | undefined;
  readonly onSent?: (() => void) | undefined;
  readonly canMentionEveryone?: boolean | undefined;
  readonly mentionRoles?: readonly MentionableRole[] | undefined;
}
