import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { AddressCoordinate } from '#src/core/nostr/nip19.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';

/** The fields needed to parse a message: an event, a rumor or a similar row. */
export interface ContentEvent {
  readonly id: string;
  readonly pubkey: string;
  readonly kind: number;
  readonly tags: string[][];
  readonly content: string;
}

/** The sender's description of a file, limited to what may be shown and linked. */
export interface MediaFields {
  readonly url: string;
  readonly encryption?: AttachmentEncryption;
  readonly mime?: string;
  /** Width, "x" and height. */
  readonly dim?: string;
  readonly blurhash?: string;
  readonly fallbacks?: readonly string[];
  readonly alt?: string;
  readonly spoiler?: boolean;
  /** The URL of a thumbnail. */
  readonly thumb?: string;
}

export type ContentImageRef = MediaFields;

/** A group on a relay (NIP-29), with an optional invite code. */
export interface GroupAddress {
  readonly relay: RelayUrl;
  readonly groupId: string;
  readonly inviteCode?: string;
}

/**
 * A piece of a message, in reading order. URLs in tokens are always safe to link; whether media may load is up to the
 * media policy.
 */
export type MessageToken = InlineToken | BlockToken;

/** Part of the surrounding line of text. */
export type InlineToken =
  | TextToken
  | { readonly type: 'inline-code'; readonly code: string }
  | (MathToken & { readonly display: false })
  | { readonly type: 'md-link'; readonly text: string; readonly url: string }
  | { readonly type: 'mention'; readonly pubkey: string }
  | { readonly type: 'text-mention'; readonly pubkey: string; readonly raw: string }
  | { readonly type: 'everyone-mention'; readonly raw: string }
  | { readonly type: 'hashtag'; readonly tag: string; readonly raw: string }
  | { readonly type: 'nostr-link'; readonly id: string; readonly raw: string }
  | {
      readonly type: 'relay-link' | 'inline-link' | 'magnet-link' | 'nsite-link' | 'payment-link';
      readonly url: string;
    }
  | { readonly type: 'self-link'; readonly url: string; readonly path: string };

export type BlockToken =
  | { readonly type: 'code-block'; readonly code: string; readonly lang?: string }
  | (MathToken & { readonly display: true })
  | { readonly type: 'quote' | 'subtext'; readonly tokens: readonly MessageToken[] }
  | { readonly type: 'heading'; readonly level: number; readonly tokens: readonly MessageToken[] }
  | ListToken
  | TableToken
  | { readonly type: 'rule' }
  | ({ readonly type: 'image-embed' } & ContentImageRef)
  /** Combined from adjacent images when rendering. */
  | { readonly type: 'image-gallery'; readonly urls: readonly ContentImageRef[] }
  | FileToken
  | { readonly type: 'invite-embed'; readonly url: string }
  | { readonly type: 'velk-invite-embed'; readonly url: string }
  | { readonly type: 'self-chat-embed'; readonly url: string; readonly route: AppRoute; readonly path: string }
  | PreviewToken
  | { readonly type: 'group-invite-embed'; readonly url: string; readonly group: GroupAddress }
  | { readonly type: 'gift-embed'; readonly url: string; readonly from: string }
  | { readonly type: 'lightning-invoice'; readonly invoice: string }
  | { readonly type: 'cashu-token'; readonly raw: string };

export interface TextToken {
  readonly type: 'text';
  readonly value: string;
  /** Markdown markers in this text are shown literally. */
  readonly isPlain?: boolean;
}

export interface MathToken {
  readonly type: 'math';
  readonly latex: string;
  /** Including the dollar signs. */
  readonly raw: string;
}

export interface ListToken {
  readonly type: 'list';
  readonly ordered: boolean;
  readonly start: number;
  readonly items: readonly (readonly MessageToken[])[];
  /** Nested lists by the index of their parent item. */
  readonly children?: readonly (ListToken | undefined)[];
}

export interface TableToken {
  readonly type: 'table';
  readonly align: readonly ColumnAlign[];
  readonly header: readonly (readonly MessageToken[])[];
  readonly rows: readonly (readonly (readonly MessageToken[])[])[];
}

export type ColumnAlign = 'left' | 'center' | 'right' | undefined;

/** Playable media or any other file. */
export interface FileToken extends MediaFields {
  readonly type: 'media-embed' | 'file-embed';
  readonly name?: string;
  /** The name of a mini-app. */
  readonly summary?: string;
  /** Identifies the session that users of the mini-app share. */
  readonly topic?: string;
  /** In bytes. */
  readonly size?: number;
  /** As sent: numbers up to 100, and seconds. */
  readonly waveform?: string;
  readonly duration?: string;
}

export interface EventToken {
  readonly type: 'nevent-embed';
  readonly eventId: string;
  readonly relays?: readonly string[];
  readonly author?: string;
  readonly sourceUrl?: string;
}

export interface AddressToken {
  readonly type: 'naddr-embed';
  readonly addr: AddressCoordinate;
  readonly relays?: readonly string[];
  readonly url?: string;
}

/** Tokens that are shown as a preview if their message may load content. */
export type PreviewToken = EventToken | AddressToken | { readonly type: 'link-embed'; readonly url: string };
