import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import type { ChannelId, CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';

/** What the file is to contain. */
export interface HistoryExportChoice {
  readonly channels: readonly CommunityChannel[];
  /** Only includes messages written since then. */
  readonly sinceMs?: number | undefined;
  /** Whether pictures and files are embedded, so that the file needs no network. */
  readonly embedsMedia: boolean;
}

declare const embedded: unique symbol;
/** A "data:" URI that this app created. Those from other people never get into the file. */
export type DataUri = string & { readonly [embedded]: true };

/** The property names also appear in the JSON that people read in the file. */
export interface HistoryExportModel {
  readonly communityName: string;
  readonly communityIdHex: CommunityId;
  readonly generatedAtMs: number;
  readonly icon?: DataUri | undefined;
  /** The profiles of all authors of messages in the file. */
  readonly profiles: Readonly<Record<Pubkey, ExportProfile>>;
  readonly channels: readonly ExportChannel[];
}

export interface ExportProfile {
  readonly pubkey: Pubkey;
  readonly name: string;
  /** A web address, until the embedded picture replaces it. */
  readonly picture?: string | DataUri | undefined;
}

export interface ExportChannel {
  readonly channelIdHex: ChannelId;
  readonly name: string;
  readonly isPrivate: boolean;
  readonly messages: readonly ExportMessage[];
}

export interface ExportMessage {
  readonly rumorId: EventId;
  readonly author: Pubkey;
  readonly ms: number;
  readonly kind: number;
  readonly content: string;
  readonly edited?: true;
  /** Whether the app collapses the message: because it is spam, or its author is unknown or wasn't allowed to write. */
  readonly folded?: true;
  /** The id of the first message in its thread. */
  readonly replyTo?: string;
  readonly reactions: readonly ExportReaction[];
  readonly attachments: readonly ExportAttachment[];
}

export interface ExportReaction {
  readonly emoji: string;
  readonly count: number;
}

export interface ExportAttachment {
  readonly url: string;
  readonly mime?: string | undefined;
  /** The file name given by the sender. */
  readonly name?: string | undefined;
  readonly dataUri?: DataUri;
  /** Whether the file is encrypted and couldn't be decrypted for the export. */
  readonly failed?: true;
}

/** An attachment whose file is still to be embedded. */
export interface PendingAttachment {
  /** Updated when the file has been fetched. */
  readonly attachment: { -readonly [Field in keyof ExportAttachment]: ExportAttachment[Field] };
  readonly encryption: AttachmentEncryption | undefined;
}
