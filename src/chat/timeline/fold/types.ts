// What a conversation hands to the screens that show it. A member that is absent is not offered.
import type { ContentEvent } from '#src/chat/render/text/types.ts';

/** A row of a conversation. The same object from one draw to the next while nothing about it changed. */
export interface TimelineMessage extends ContentEvent {
  readonly created_at: number;
  readonly sig?: string;
  /** The row's identity while an unsent message changes its id. */
  readonly renderKey?: string;
}

export interface ReactionTally {
  readonly key: string;
  readonly url?: string;
  readonly urls?: readonly (string | undefined)[];
  readonly count: number;
  readonly pubkeys: readonly string[];
  readonly mine: boolean;
  readonly mineEventId?: string;
}

export interface ReactionIntent {
  readonly content: string;
  readonly emojiUrl?: string;
  /** Set: withdraw this own reaction instead of adding one. */
  readonly mineEventId?: string;
}

export interface MessageReactions {
  readonly tallies: readonly ReactionTally[];
  react(choice: ReactionIntent): void;
}

export interface ZapTally {
  readonly totalSats: number;
  readonly count: number;
  readonly mine: boolean;
  readonly zaps: readonly {
    readonly id: string;
    readonly pubkey: string;
    readonly sats: number;
    readonly comment: string;
    readonly rail: 'lightning' | 'onchain';
  }[];
}

export interface ReplyQuote {
  readonly text: string;
  readonly start?: number;
  readonly end?: number;
}

export interface ReplyTarget {
  readonly id: string;
  readonly kind: number;
  readonly pubkey: string;
  readonly tags: string[][];
  readonly replyQuote?: ReplyQuote;
}
