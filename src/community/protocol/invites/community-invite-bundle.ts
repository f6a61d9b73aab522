import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isEncryptedImageRef } from '../editions/community-metadata.ts';
import type { ChannelKey, Community, CommunityMetadata } from '../types.ts';
import type { InviteBundle } from './types.ts';
import { clipBundleDescription } from './validate-invite-bundle.ts';

export interface BundleOptions {
  /** Private channels that the recipient may read. Leave it out for links: anyone can open those. */
  readonly channels?: readonly ChannelKey[];
  readonly expiresAtMs?: number | undefined;
  readonly label?: string | undefined;
  /** The metadata version that the name, description and images are taken from. */
  readonly metaVersion?: number;
}

/** Builds the content of an invite: the community's current keys, name, description and images. */
export function communityInviteBundle(
  community: Community,
  creator: Pubkey,
  metadata: CommunityMetadata | undefined,
  { channels = [], expiresAtMs, label, metaVersion }: BundleOptions = {},
): InviteBundle {
  const { controlPk, idHex, owner, ownerSalt, relays, root, rootEpoch } = community;
  const [icon, banner] = [metadata?.icon, metadata?.banner];
  const description = metadata?.description?.trim();
  return {
    community_id: idHex,
    owner,
    owner_salt: bytesToHex(ownerSalt),
    community_root: bytesToHex(root),
    root_epoch: Number(rootEpoch),
    ...(controlPk && { control_pk: controlPk }),
    channels: channels.map(({ epoch, id, key, name }) => ({
      id: bytesToHex(id),
      key: bytesToHex(key),
      epoch: Number(epoch),
      name,
    })),
    relays,
    name: metadata?.name || community.name,
    ...(isEncryptedImageRef(icon) && { icon }),
    ...(isEncryptedImageRef(banner) && { banner }),
    ...(description && { description: clipBundleDescription(description) }),
    ...(expiresAtMs && { expires_at: expiresAtMs }),
    creator_npub: creator,
    ...(label && { label }),
    ...(metaVersion !== undefined && { meta_v: metaVersion }),
  };
}
