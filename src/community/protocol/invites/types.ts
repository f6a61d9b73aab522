import type { EncryptedImageRef } from '../editions/community-metadata.ts';
import type { Hex64 } from '../types.ts';

/** The key of a private channel that the recipient is invited to. */
export interface InviteChannel {
  readonly id: string;
  readonly key: string;
  readonly epoch: number;
  readonly name: string;
}

/** Everything that a person needs to join a community. Property names are those of the wire format. */
export interface InviteBundle {
  readonly community_id: Hex64;
  readonly owner: string;
  readonly owner_salt: string;
  readonly community_root: string;
  readonly root_epoch: number;
  readonly control_pk?: string | null;
  /** Empty in links. Direct invites have the channels that the recipient may see. */
  readonly channels: readonly InviteChannel[];
  readonly relays: readonly string[];
  readonly name: string;
  readonly icon?: EncryptedImageRef;
  readonly banner?: EncryptedImageRef;
  readonly description?: string;
  /** In milliseconds. */
  readonly expires_at?: number;
  /** The creator of the invite. Hex, despite the name. */
  readonly creator_npub?: string;
  readonly label?: string;
  /** The metadata version that the name, description and images were taken from. */
  readonly meta_v?: number;
  readonly [extra: string]: unknown;
}

export interface ParsedInviteLink {
  /** The key that signs the link's bundle. It has no other use. */
  readonly linkSigner: Hex64;
  /** Decrypts the bundle. Only the link contains it. */
  readonly token: Uint8Array;
  readonly bootstrapRelays: readonly string[];
  readonly naddr: string;
}

/** A link that this account has created, with the secrets needed to change or revoke it. */
export interface InviteLinkEntry {
  /** Hex, like the secret key. */
  readonly token: string;
  readonly signer_sk: string;
  readonly community_id: Hex64;
  readonly url: string;
  readonly label?: string;
  /** In seconds, like `expires_at`. */
  readonly created_at: number;
  readonly expires_at?: number;
  /** The root epoch for which the bundle was built. */
  readonly epoch?: number;
  readonly [extra: string]: unknown;
}

export interface InviteTombstone {
  readonly token: string;
  readonly community_id: Hex64;
  /** The root epoch for which the link was created. Earlier versions didn't note it. */
  readonly epoch?: number;
  readonly expires_at?: number;
  readonly [extra: string]: unknown;
}

export interface CreatorInviteList {
  readonly entries: readonly InviteLinkEntry[];
  /** Revoked links. They keep other devices from bringing them back. */
  readonly tombstones: readonly InviteTombstone[];
  readonly [extra: string]: unknown;
}
