import { nowMs } from '#src/core/clock.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { isRootKeyChannel } from '#src/community/protocol/invites/channels-in-bundle.ts';
import { encodeInviteFragment } from '#src/community/protocol/invites/invite-fragment.ts';
import type { InviteBundle, ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import type { CommunityListEntry, JoinMaterial } from '#src/community/sync/list/types.ts';

/** The community list entry for a person who joins with this invite now. */
export function entryFromInviteBundle(
  bundle: InviteBundle,
  { inviteRef }: { readonly inviteRef?: string | undefined } = {},
): CommunityListEntry {
  const { community_id, community_root, name, owner, owner_salt, relays, root_epoch } = bundle;
  const controlPk = bundle.control_pk?.toLowerCase();
  const material: JoinMaterial = {
    community_id,
    owner,
    owner_salt,
    community_root,
    root_epoch,
    ...(isHex64(controlPk) && { control_pk: controlPk }),
    channels: bundle.channels
      .filter((channel) => !isRootKeyChannel(channel, bundle))
      .map((channel) => ({ id: channel.id, key: channel.key, epoch: channel.epoch, name: channel.name })),
    relays,
    name,
  };
  return {
    community_id,
    seed: material,
    current: material,
    added_at: nowMs(),
    ...(inviteRef !== undefined && { invite_ref: inviteRef }),
  };
}

/** The link in the format used by the community list. `parseInviteLink` can parse it. */
export const inviteRefOf = ({ bootstrapRelays, naddr, token }: ParsedInviteLink): string =>
  `${naddr}#${encodeInviteFragment(token, bootstrapRelays)}`;
