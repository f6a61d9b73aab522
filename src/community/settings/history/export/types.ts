import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import type { ChannelId, CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';

/** What of a community goes into the file. */
export interface HistoryExportChoice {
  readonly channels: readonly CommunityChannel[];
  /** Only what was written since then. */
  readonly sinceMs?: number | undefined;
  /** Pictures and files stand in the file itself, so that it needs no network. */
  readonly embedsMedia: boolean;
}

declare const embedded: unique symbol;
/** A "data:" address that this program has made; those of others never get into the file. */
export type DataUri = string & { readonly [embedded]: true };

/** The names of its fields are also those of the JSON that people read in the file. */
export interface HistoryExportModel {
  readonly communityName: string;
  readonly communityIdHex: CommunityId;
  readonly generatedAtMs: number;
  readonly icon?: DataUri | undefined;
  /** Of everybody who has written a message in it. */
  readonly profiles: Readonly<Record<Pubkey, ExportProfile>>;
  readonly channels: readonly ExportChannel[];
}

export interface ExportProfile {
  readonly pubkey: Pubkey;
  readonly name: string;
  /** A web address, until the picture itself takes its place. */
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
  /** The app folds it away: spam, or by somebody who may not write or whom nobody knows. */
  readonly folded?: true;
  /** The message at the head of its thread. */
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
  /** What its sender called it. */
  readonly name?: string | undefined;
  readonly dataUri?: DataUri;
  /** It is encrypted, and could not be opened for the file. */
  readonly failed?: true;
}

/** An attachment whose file is still to be embedded. */
export interface PendingAttachment {
  /** Written to once the file is there. */
  readonly attachment: { -readonly [Field in keyof ExportAttachment]: ExportAttachment[Field] };
  readonly encryption: AttachmentEncryption | undefined;
}
