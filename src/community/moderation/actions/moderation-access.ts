import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import type { EditAccess } from '#src/community/admin/roles/edits/run-edit.ts';
import type { GuestbookQuery } from '#src/community/admin/guestbook/use-guestbook.ts';
import { canActOnMember } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import type { ChannelRekeyRequest, RefoundRequest } from '#src/community/sync/rekey/types.ts';

/** The key changes that this account can perform. */
export interface KeyChanges {
  /** Replaces the community's root. `undefined` if the signer can't encrypt. */
  readonly refound?: (request: RefoundRequest) => Promise<unknown>;
  /** Replaces a private channel's key. `undefined` if the account may not lock members out. */
  readonly rekeyChannel?: (request: ChannelRekeyRequest) => Promise<unknown>;
}

export interface ModerationAccess extends EditAccess {
  /** All members who keep access when the keys change. */
  readonly members: readonly Pubkey[];
  readonly guestbook: Pick<GuestbookQuery, 'coalesced' | 'data'>;
  readonly keys: KeyChanges;
  readonly dissolvedAtMs?: number | null | undefined;
}

export const MODERATION_TEXTS = messageDescriptorMap({
  notReady: { id: 'useModeration.notReady', defaultMessage: 'Not ready.' },
  banNoPermissionOne: {
    id: 'useModeration.banNoPermissionOne',
    defaultMessage: "You don't have permission to ban this member.",
  },
  banNoPermissionMany: {
    id: 'useModeration.banNoPermissionMany',
    defaultMessage: "You don't have permission to ban any of these members.",
  },
  banNeedsEncryption: {
    id: 'useModeration.banNeedsEncryption',
    defaultMessage:
      "Banning from a private community changes its keys, which your way of signing in can't do. Ask another admin to carry out the ban.",
  },
  memberListUnread: {
    id: 'useModeration.memberListUnread',
    defaultMessage:
      "Still reading this community's member list, so changing the keys now could cut members off. Try again in a moment.",
  },
  channelsNotCutTitle: {
    id: 'useModeration.channelsNotCut.title',
    defaultMessage: 'Some private channels kept their keys',
  },
  channelsNotCut: {
    id: 'useModeration.channelsNotCut.description',
    defaultMessage:
      '{count, plural, one {The banned member can} other {The banned members can}} still read {channels} until someone who can read and manage them changes the key.',
  },
  noPermission: { id: 'useModeration.noPermission', defaultMessage: "You don't have permission." },
  kickNoPermissionOne: {
    id: 'useModeration.kickNoPermissionOne',
    defaultMessage: "You don't have permission to kick this member.",
  },
  kickNoPermissionMany: {
    id: 'useModeration.kickNoPermissionMany',
    defaultMessage: "You don't have permission to kick any of these members.",
  },
  kickFailed: { id: 'useModeration.kickFailed', defaultMessage: 'Kick failed.' },
  stillSyncing: {
    id: 'useModeration.stillSyncing',
    defaultMessage: 'Still syncing this community; try again shortly.',
  },
  rotateNoPermission: {
    id: 'useModeration.rotateNoPermission',
    defaultMessage: "You don't have permission to change this community's keys.",
  },
  rotateNeedsEncryption: {
    id: 'useModeration.rotateNeedsEncryption',
    defaultMessage:
      "Your way of signing in can't change the community's keys, since it can't encrypt. Ask another admin.",
  },
  rotationCompletedTitle: {
    id: 'useModeration.rotationCompleted.title',
    defaultMessage: 'Keys changed',
  },
  rotationCompleted: {
    id: 'useModeration.rotationCompleted.description',
    defaultMessage: "An earlier ban is now finished: whoever was banned can't read on.",
  },
});

const mayActWith =
  (bits: bigint) =>
  ({ ownerHex, roster }: ControlState, actor: Pubkey, target: Pubkey): boolean =>
    canActOnMember(roster, actor, ownerHex, target, bits);

export const mayBan = mayActWith(PERMISSIONS.BAN);
export const mayKick = mayActWith(PERMISSIONS.KICK);
export const mayStripRoles = mayActWith(PERMISSIONS.MANAGE_ROLES);

/** Removes duplicates and separates the targets that the actor may not act on. */
export function splitTargets(
  targets: readonly Pubkey[],
  mayAct: (target: Pubkey) => boolean,
): { readonly eligible: readonly Pubkey[]; readonly skipped: readonly Pubkey[] } {
  const distinct = [...new Set(targets)];
  return { eligible: distinct.filter(mayAct), skipped: distinct.filter((target) => !mayAct(target)) };
}
