import type { EmojiMap } from '#src/personal/emoji/custom-emojis.ts';
import type { ContentImageRef } from '#src/chat/render/text/types.ts';
import type { Tags } from '#src/core/nostr/tags.ts';

/** The context for rendering the tokens of one message. */
export interface TokenView {
  readonly emojis: EmojiMap;
  /** The size of custom emoji in messages that consist only of emoji. */
  readonly emojiClass: string | undefined;
  /** The search term. */
  readonly highlight: string | undefined;
  readonly noMentionAtPrefix: boolean;
  /** The message's tags if they define some of its terms. */
  readonly glossary: Tags | undefined;
  /** The message mentions so many people that their profiles aren't loaded. */
  readonly isRollCall: boolean;
  /** The maximum length of each formula's markup, in characters. */
  readonly formulaSpace: number;
  /** The message's author. */
  readonly author: string;
  /** Show quoted events instead of only linking to them. */
  readonly hasQuotes: boolean;
  readonly media: MediaView;
}

export interface MediaView {
  readonly messageId: string;
  /** Undefined for messages outside community channels. */
  readonly channelId: string | undefined;
  /**
   * Why a URL isn't loaded: its host, or an empty string if all media of the sender is held back. `isDirect` means that
   * the request doesn't go through the user's proxy.
   */
  readonly holdReason: (url: string, isDirect?: boolean) => string | undefined;
  readonly isAuthorBlocked: boolean;
  /** Everything that the message would load is held back, including link previews. */
  readonly isHeld: boolean;
  /** Loads everything that is held back in this message. */
  readonly reveal: () => void;
  readonly openImage: (image: ContentImageRef) => void;
}
