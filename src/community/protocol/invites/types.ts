import type { EncryptedImageRef } from '../editions/community-metadata.ts';
import type { Hex64 } from '../types.ts';

/** The key of a private channel, for whoever is invited into it. */
export interface InviteChannel {
  readonly id: string;
  readonly key: string;
  readonly epoch: number;
  readonly name: string;
}

/** Everything that somebody needs to join a community. Its members keep the names that they have on the wire. */
export interface InviteBundle {
  readonly community_id: Hex64;
  readonly owner: string;
  readonly owner_salt: string;
  readonly community_root: string;
  readonly root_epoch: number;
  readonly control_pk?: string | null;
  /** A link carries none; a direct invite those that its recipient may see. */
  readonly channels: readonly InviteChannel[];
  readonly relays: readonly string[];
  readonly name: string;
  readonly icon?: EncryptedImageRef;
  readonly banner?: EncryptedImageRef;
  readonly description?: string;
  /** In milliseconds. */
  readonly expires_at?: number;
  /** Who made the invite. Hex, whatever its name says. */
  readonly creator_npub?: string;
  readonly label?: string;
  /** Which version of the community's metadata the look was taken from. */
  readonly meta_v?: number;
  readonly [extra: string]: unknown;
}

export interface ParsedInviteLink {
  /** The key that signs the link's bundle, and nothing else. */
  readonly linkSigner: Hex64;
  /** Opens the bundle. Only the link has it. */
  readonly token: Uint8Array;
  readonly bootstrapRelays: readonly string[];
  readonly naddr: string;
}

/** A link that this account has made, with the secrets to change and to revoke it. */
export interface InviteLinkEntry {
  /** Hex, like the secret key. */
  readonly token: string;
  readonly signer_sk: string;
  readonly community_id: Hex64;
  readonly url: string;
  readonly label?: string;
  /** Seconds, like the expiry. */
  readonly created_at: number;
  readonly expires_at?: number;
  /** The root epoch that the bundle was made for. */
  readonly epoch?: number;
  readonly [extra: string]: unknown;
}

export interface InviteTombstone {
  readonly token: string;
  readonly community_id: Hex64;
  readonly expires_at?: number;
  readonly [extra: string]: unknown;
}

export interface CreatorInviteList {
  readonly entries: readonly InviteLinkEntry[];
  /** Links that were revoked; they never come back from another device. */
  readonly tombstones: readonly InviteTombstone[];
  readonly [extra: string]: unknown;
}
