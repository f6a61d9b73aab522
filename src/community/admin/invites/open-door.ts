import { getBuildConfig } from '#src/core/config/build-config.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';

/** The invite link by which the settings let everybody in; nothing where people apply. */
export const openDoorLink = (): ParsedInviteLink | undefined =>
  getBuildConfig('OSTREL_APPLY') ? undefined : parseInviteLink(getBuildConfig('OSTREL_INVITE_URL') ?? '');

/** Its key, by which the community's entries name it. */
export const openDoor = (): Hex64 | undefined => openDoorLink()?.linkSigner;
