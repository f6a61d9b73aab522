import { getBuildConfig } from '#src/core/config/build-config.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';

/** The invite link in the build settings, which lets everyone in; `undefined` if people have to apply. */
export const openDoorLink = (): ParsedInviteLink | undefined =>
  getBuildConfig('OSTREL_APPLY') ? undefined : parseInviteLink(getBuildConfig('OSTREL_INVITE_URL') ?? '');

/** The link's key, which identifies it in the community's entries. */
export const openDoor = (): Hex64 | undefined => openDoorLink()?.linkSigner;
