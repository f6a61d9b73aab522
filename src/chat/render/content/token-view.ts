import type { EmojiMap } from '#src/personal/emoji/custom-emojis.ts';
import type { ContentImageRef } from '#src/chat/render/text/types.ts';
import type { Tags } from '#src/chat/timeline/fold/tags.ts';

/** What the tokens of one message are drawn with. */
export interface TokenView {
  readonly emojis: EmojiMap;
  /** The size of custom emoji where a message is nothing else. */
  readonly emojiClass: string | undefined;
  /** The words that were searched for. */
  readonly highlight: string | undefined;
  readonly noMentionAtPrefix: boolean;
  /** The tags of a message that explains some of its words. */
  readonly glossary: Tags | undefined;
  /** It names so many people that looking them all up would do harm. */
  readonly isRollCall: boolean;
  /** Letters of markup that each formula may have. */
  readonly formulaSpace: number;
  /** Who wrote the message. */
  readonly author: string;
  /** Quoted events are shown, and not only named. */
  readonly hasQuotes: boolean;
  readonly media: MediaView;
}

export interface MediaView {
  readonly messageId: string;
  /** Missing for messages outside the channels of communities. */
  readonly channelId: string | undefined;
  /**
   * Why a file waits: the host on which it lies, or an empty text when all media of its sender does. No proxy stands before
   * what is called directly.
   */
  readonly holdReason: (url: string, isDirect?: boolean) => string | undefined;
  readonly isAuthorBlocked: boolean;
  /** All that would load because of this message waits, and so do cards of its links. */
  readonly isHeld: boolean;
  /** Loads all that waits in this message. */
  readonly reveal: () => void;
  readonly openImage: (image: ContentImageRef) => void;
}
