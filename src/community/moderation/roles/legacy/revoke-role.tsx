import { UserX } from 'lucide-react';
import { Fragment, useRef, useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Alert } from '#src/shell/ui/status/alert.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ToneTile } from '#src/shell/ui/overlays/dialog.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useChannelRekey } from '#src/community/admin/keys/use-channel-rekey.ts';
import {
  type ChannelRekeyPlan,
  listPrivateChannels,
  planRoleRevocationRekey,
} from '#src/community/admin/roles/access/plan-removal-rekey.ts';
import { useRoles } from '#src/community/admin/roles/use-roles.ts';
import { MOVE_MESSAGES_ROLE_FLAG } from '#src/community/protocol/roster/move-messages.ts';
import { canActOnMember } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { MAX_ROLES } from '#src/community/protocol/roster/role-index.ts';
import type { Community, Role } from '#src/community/protocol/types.ts';
import { channelDisplayName } from '#src/community/sync/channels/build-channel-list.ts';
import type { RoleActor } from './plan-role-order.ts';

const MESSAGES = messageDescriptorMap({
  heading: { id: 'rolesView.revokeHeading', defaultMessage: 'revoke {name}?' },
  stripTaken: {
    id: 'rolesView.revokeStripTaken',
    defaultMessage:
      '{count, plural, one {It will be stripped of every permission and taken from # member.} other {It will be stripped of every permission and taken from # members.}}',
  },
  strip: { id: 'rolesView.revokeStrip', defaultMessage: 'It will be stripped of every permission.' },
  skippedRank: {
    id: 'rolesView.revokeSkippedRank',
    defaultMessage: "You don't outrank {names}, so the role stays listed there.",
  },
  skippedOwner: {
    id: 'rolesView.revokeSkippedOwner',
    defaultMessage: 'Nobody can take a role from the owner, so it stays listed there.',
  },
  confersNothing: {
    id: 'rolesView.revokeConfersNothing',
    defaultMessage: 'Without permissions it gives no rights there either.',
  },
  noDeleteReusable: {
    id: 'rolesView.revokeNoDeleteReusable',
    defaultMessage:
      "A role can't be deleted: every member's app makes the list from all that was ever decided. So it stays here as one of at most {max}, but gives no rights. You can rename it later and use it again.",
  },
  noDelete: {
    id: 'rolesView.revokeNoDelete',
    defaultMessage:
      "A role can't be deleted: every member's app makes the list from all that was ever decided. So it stays here as one of at most {max}, but gives no rights.",
  },
  revoke: { id: 'rolesView.revokeRole', defaultMessage: 'Revoke role' },
  revoking: { id: 'rolesView.revoking', defaultMessage: 'Revoking...' },
});
const DONE = messageDescriptorMap({
  title: { id: 'rolesView.roleRevoked', defaultMessage: 'Role revoked' },
  both: {
    id: 'rolesView.revokedStillHeldBoth',
    defaultMessage:
      "It gives no rights any more, but still stands with the owner and {count, plural, one {# member whom you don't outrank} other {# members whom you don't outrank}}.",
  },
  rank: {
    id: 'rolesView.revokedStillHeldRank',
    defaultMessage:
      "It gives no rights any more, but still stands with {count, plural, one {# member whom you don't outrank} other {# members whom you don't outrank}}.",
  },
  owner: {
    id: 'rolesView.revokedStillHeldOwner',
    defaultMessage: 'It gives no rights any more, but still stands with the owner, whose roles nobody can take.',
  },
  all: { id: 'rolesView.revokedFromAll', defaultMessage: 'Taken from every member. It gives no rights any more.' },
});
const FAILURES = messageDescriptorMap({
  failed: { id: 'rolesView.revokeFailed', defaultMessage: "Couldn't revoke the role." },
  partial: {
    id: 'rolesView.revokePartial',
    defaultMessage:
      '{why} {stripped} of {total} grants were stripped and the role still carries its permissions. Nothing was undone. Revoke again to finish.',
  },
  keyNotHeld: {
    id: 'rolesView.keyNotHeld',
    defaultMessage:
      "You don't hold the key to {channel}, so its former holders keep reading until a member who does changes it.",
  },
  keyNeedsPermission: {
    id: 'rolesView.keyNeedsPermission',
    defaultMessage:
      'Its former holders still have the key to {channel}, and changing it needs the Manage channels permission. Ask an admin to change it.',
  },
  keyRotationFailed: {
    id: 'rolesView.keyRotationFailed',
    defaultMessage:
      "Couldn't change the key to {channel}, so its former holders can still read it: {error} Change it in the channel's access settings.",
  },
});

export interface RevokeRoleProps {
  readonly community: Community;
  readonly actor: RoleActor;
  readonly role: Role;
  readonly onClose: () => void;
}

/** Removes a role from all members and clears its permissions. The role itself can't be deleted. */
export function RevokeRole({ actor, community, onClose, role }: RevokeRoleProps) {
  const { formatMessage } = useAppIntl();
  const { me, owner, roster } = actor;
  const { folded, saveRole, setMemberRoles } = useRoles(community);
  const { canRekeyChannel, rekeyChannel } = useChannelRekey(community);
  const [error, setError] = useState<string>();
  const [isRunning, setRunning] = useState(false);
  /** Members who have lost the role but still have the key of its channel. */
  const uncut = useRef<readonly Pubkey[]>([]);

  const grants = roster.grants.filter(({ roleIds }) => roleIds.includes(role.roleId));
  const mayStrip = (member: Pubkey) =>
    me !== undefined && canActOnMember(roster, me, owner, member, PERMISSIONS.MANAGE_ROLES);
  const strippable = grants.filter(({ member }) => mayStrip(member));
  const skipped = grants.filter(({ member }) => !mayStrip(member)).map(({ member }) => member);
  const above = skipped.filter((member) => member !== owner);
  const isOwnersToo = skipped.includes(owner);

  /** Resolves to the reason why removed members keep access, or `undefined` on success. */
  const rotateKey = async ({ channelIdHex, heldByMe, keep, removed }: ChannelRekeyPlan) => {
    const channel = `#${channelDisplayName(community, folded, channelIdHex)}`;
    if (!heldByMe) return formatMessage(FAILURES.keyNotHeld, { channel });
    if (!canRekeyChannel) return formatMessage(FAILURES.keyNeedsPermission, { channel });
    try {
      await rekeyChannel({ channelIdHex, keepRecipients: keep, removedTargets: removed });
      return undefined;
    } catch (cause) {
      return formatMessage(FAILURES.keyRotationFailed, { channel, error: reasonOr(cause, '') });
    }
  };
  const describeDone = () => {
    const count = above.length;
    if (count > 0) return formatMessage(isOwnersToo ? DONE.both : DONE.rank, { count });
    return formatMessage(isOwnersToo ? DONE.owner : DONE.all);
  };
  const revoke = async () => {
    setError(undefined);
    setRunning(true);
    let stripped = 0;
    try {
      const losing = [...uncut.current, ...strippable.map(({ member }) => member)];
      const channels = folded ? listPrivateChannels(community, folded) : [];
      const rekey = planRoleRevocationRekey(roster, owner, role, losing, channels, folded?.banned);
      for (const { member } of strippable) {
        await setMemberRoles({ member, change: (held) => held.filter((id) => id !== role.roleId) });
        stripped++;
        uncut.current = [...uncut.current, member];
      }
      const notice = rekey && (await rotateKey(rekey));
      if (!notice) uncut.current = [];
      const { display: _, ...kept } = role;
      // Some members may still have the role. The right to move messages isn't part of the permissions, so it has to be
      // cleared separately.
      const extra = role.extra && { ...role.extra, [MOVE_MESSAGES_ROLE_FLAG]: false };
      await saveRole({ role: { ...kept, permissions: 0n, ...(extra && { extra }) } });
      toast({ title: formatMessage(DONE.title), description: describeDone() });
      if (notice) setError(notice);
      else onClose();
    } catch (cause) {
      const why = reasonOr(cause, formatMessage(FAILURES.failed));
      setError(formatMessage(FAILURES.partial, { why, stripped, total: strippable.length }));
    } finally {
      setRunning(false);
    }
  };
  return (
    <div className="grid max-w-xl gap-3">
      <div className="flex items-center gap-3">
        <ToneTile tone="destructive">
          <UserX />
        </ToneTile>
        <h3 className="chrome-title">{formatMessage(MESSAGES.heading, { name: role.name })}</h3>
      </div>
      <p>
        {strippable.length > 0
          ? formatMessage(MESSAGES.stripTaken, { count: strippable.length })
          : formatMessage(MESSAGES.strip)}
      </p>
      {above.length > 0 && (
        <p>
          <AppMessage {...MESSAGES.skippedRank} values={{ count: above.length, names: <Names members={above} /> }} />
        </p>
      )}
      {isOwnersToo && <p>{formatMessage(MESSAGES.skippedOwner)}</p>}
      {skipped.length > 0 && <p>{formatMessage(MESSAGES.confersNothing)}</p>}
      <p className="text-sm text-muted-foreground">
        {formatMessage(skipped.length > 0 ? MESSAGES.noDelete : MESSAGES.noDeleteReusable, { max: MAX_ROLES })}
      </p>
      {error && <Alert variant="destructive">{error}</Alert>}
      <div className="flex justify-end gap-2">
        <Button variant="ghost" disabled={isRunning} onClick={onClose}>
          {formatMessage(COMMON_MESSAGES.cancel)}
        </Button>
        <Button variant="destructive" busy={isRunning} onClick={() => void revoke()}>
          {formatMessage(isRunning ? MESSAGES.revoking : MESSAGES.revoke)}
        </Button>
      </div>
    </div>
  );
}

const Names = ({ members }: { readonly members: readonly Pubkey[] }) =>
  members.map((pubkey, index) => (
    <Fragment key={pubkey}>
      {index > 0 && ', '}
      <UserName pubkey={pubkey} />
    </Fragment>
  ));
