import { isRecord } from '#src/core/shapes.ts';
import { isEncryptedImageRef } from '../editions/community-metadata.ts';
import { firstDistinct } from '../editions/first-distinct.ts';
import { verifyCommunityId } from '../keys/entity-ids.ts';
import { isAbsent } from '../roster/content-values.ts';
import { clipToBytes } from './clip-to-bytes.ts';
import { InviteError } from './invite-error.ts';
import type { InviteBundle, InviteChannel } from './types.ts';

const MAX_CHANNELS = 256;
const MAX_DESCRIPTION_BYTES = 500;

/**
 * Validates a received bundle so that it can be displayed and stored. The link's creator controls all fields, so a
 * description or label that isn't a string is dropped: it would break a screen or the community list later.
 */
export function validateInviteBundle(value: unknown): InviteBundle {
  if (!isRecord(value)) throw wrongTypes();
  const channels: readonly unknown[] = Array.isArray(value.channels) ? value.channels : [];
  if (channels.length > MAX_CHANNELS) {
    throw new InviteError('bounds', `bundle carries ${channels.length} channels (cap ${MAX_CHANNELS})`);
  }
  const { community_id, community_root, control_pk, owner, owner_salt, relays, root_epoch, ...rest } = value;
  const hasTypes =
    typeof community_root === 'string' &&
    isEpoch(root_epoch) &&
    (isAbsent(control_pk) || typeof control_pk === 'string') &&
    channels.every(isChannel);
  if (!hasTypes) throw wrongTypes();
  const ids = [community_id, owner, owner_salt];
  if (!ids.every((id) => typeof id === 'string') || !verifyCommunityId(ids[0]!, ids[1]!, ids[2]!)) {
    throw new InviteError('owner-mismatch', "bundle's owner does not reproduce its community_id");
  }

  const { banner, creator_npub, description, expires_at, icon, label, meta_v, name, ...extra } = rest;
  return {
    ...extra,
    community_id: ids[0]!.toLowerCase(),
    owner: ids[1]!.toLowerCase(),
    owner_salt: ids[2]!.toLowerCase(),
    community_root,
    root_epoch,
    ...(!isAbsent(control_pk) && { control_pk }),
    channels: channels.map((channel) => ({ ...channel, name: typeof channel.name === 'string' ? channel.name : '' })),
    relays: firstDistinct(Array.isArray(relays) ? relays : []),
    name: typeof name === 'string' ? name : '',
    ...(isEncryptedImageRef(icon) && { icon }),
    ...(isEncryptedImageRef(banner) && { banner }),
    ...(typeof description === 'string' && { description: clipBundleDescription(description) }),
    ...(typeof expires_at === 'number' && { expires_at }),
    ...(typeof creator_npub === 'string' && { creator_npub }),
    ...(typeof label === 'string' && { label }),
    ...(typeof meta_v === 'number' && { meta_v }),
  };
}

export const clipBundleDescription = (text: string): string => clipToBytes(text, MAX_DESCRIPTION_BYTES);

export const isInviteBundleExpired = ({ expires_at }: Pick<InviteBundle, 'expires_at'>, nowMs: number): boolean =>
  expires_at !== undefined && nowMs > expires_at;

const wrongTypes = () => new InviteError('bad-bundle', 'bundle fields have the wrong types');

const isEpoch = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

const isChannel = (value: unknown): value is Omit<InviteChannel, 'name'> & { readonly name?: unknown } =>
  isRecord(value) && typeof value.id === 'string' && typeof value.key === 'string' && isEpoch(value.epoch);
