import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isEncryptedImageRef } from '../editions/community-metadata.ts';
import type { ChannelKey, Community, CommunityMetadata } from '../types.ts';
import type { InviteBundle } from './types.ts';
import { clipBundleDescription } from './validate-invite-bundle.ts';

export interface BundleOptions {
  /** Private channels that the invited person may read. A link is for anybody, and brings none. */
  readonly channels?: readonly ChannelKey[];
  readonly expiresAtMs?: number | undefined;
  readonly label?: string | undefined;
  /** Which version of the metadata the community's look is taken from. */
  readonly metaVersion?: number;
}

/** What an invite leads to: the community's present keys, and its look. */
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
