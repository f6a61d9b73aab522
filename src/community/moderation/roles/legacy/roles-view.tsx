import { Hash, Lock } from 'lucide-react';
import { useState } from 'react';
import { reasonOr } from '#src/core/reason-of.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Alert } from '#src/shell/ui/status/alert.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRoles } from '#src/community/admin/roles/use-roles.ts';
import { findRole } from '#src/community/protocol/roster/member-permissions.ts';
import { emptyRoster, MAX_ROLES } from '#src/community/protocol/roster/role-index.ts';
import { compareRoles } from '#src/community/protocol/roster/role-order.ts';
import type { Community, Role } from '#src/community/protocol/types.ts';
import { channelDisplayName } from '#src/community/sync/channels/build-channel-list.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { RankedRolesSwitch } from '../ranked-roles-switch.tsx';
import { RoleRows } from '../role-rows.tsx';
import { ROLE_TEXTS } from '../role-texts.ts';
import { mayActAt, planEvenPositions, planRoleOrder, type RoleActor, sharedPositions } from './plan-role-order.ts';
import { RevokeRole } from './revoke-role.tsx';
import { type RoleChannel, RoleEditor } from './role-editor.tsx';

const MESSAGES = messageDescriptorMap({
  intro: {
    id: 'rolesView.intro',
    defaultMessage:
      'A role says what its holders may do. The lower its number, the higher it stands; the owner stands above all.',
  },
  empty: { id: 'rolesView.empty', defaultMessage: 'No roles yet.' },
  limitReached: {
    id: 'rolesView.limitReached',
    defaultMessage:
      "This community has reached the limit of {max} roles. Revoked roles still count, since roles are part of the signed history and can't be deleted. To make room, rename a revoked role that nobody holds and give it new permissions.",
  },
  accessRole: { id: 'rolesView.accessRoleTitle', defaultMessage: 'Access role: holders can read #{channel}' },
  scoped: { id: 'rolesView.scopedTitle', defaultMessage: 'Permissions apply only in #{channel}' },
  privateAccess: { id: 'rolesView.privateAccess', defaultMessage: 'Private channel access' },
});
const ORDER = messageDescriptorMap({
  impossible: {
    id: 'rolesView.unsatisfiableBehind',
    defaultMessage:
      "{role} can't go there: the only position free for it is {position}, which {peers} already {count, plural, one {holds} other {hold}}, and ties go to the lower role id, so it would render behind {winner}, not where you dropped it. Nothing was published.",
  },
  crossesRank: { id: 'rolesView.crossesRank', defaultMessage: 'That move crosses your own rank.' },
  failed: { id: 'rolesView.reorderFailed', defaultMessage: "Couldn't reorder roles." },
  partialShared: {
    id: 'rolesView.reorderPartialShared',
    defaultMessage:
      '{why} {done} of {total} roles moved, leaving two or more roles on position {positions}. Nothing was undone. Roles at one position are peers and render by role id, so the list may look unchanged. Drag one of them again and accept the offer to even out the positions.',
  },
  partial: {
    id: 'rolesView.reorderPartial',
    defaultMessage:
      '{why} {done} of {total} roles moved; the rest kept their old position. Nothing was undone. Reorder again to finish.',
  },
  offer: {
    id: 'rolesView.evenOutOffer',
    defaultMessage:
      'Give every role its own position and this move works. It rewrites the position of roles you did not drag; nothing else about them changes.',
  },
  evenOut: { id: 'rolesView.evenOut', defaultMessage: 'Even out positions and move' },
  evening: { id: 'rolesView.evening', defaultMessage: 'Evening out...' },
  rolesChanged: {
    id: 'rolesView.rolesChanged',
    defaultMessage: 'The roles changed while that was on screen. Drag it again.',
  },
});

type Screen = { readonly kind: 'edit' | 'revoke'; readonly role: Role };

/** Manages the roles of a community without ranked roles. They have integer positions and can't be deleted. */
export function RolesView({ community }: { readonly community: Community }) {
  const { formatMessage, locale } = useAppIntl();
  const { me } = useCommunityPage();
  const { folded, isSavingRole: isSaving, newRoleId, saveRole } = useRoles(community);
  const [error, setError] = useState<string>();
  const [screen, setScreen] = useState<Screen>();
  /** An order that becomes possible once each role has its own position. */
  const [offer, setOffer] = useState<readonly Role[]>();

  const roster = folded?.roster ?? emptyRoster;
  const owner = folded?.ownerHex ?? community.owner;
  const actor: RoleActor = { roster, me, owner };
  const roles = roster.roles.toSorted(compareRoles);
  const channels = [...(folded?.channels.values() ?? [])]
    .filter(({ deleted }) => !deleted)
    .map(({ channelIdHex: idHex, isPrivate }) => ({
      idHex,
      isPrivate,
      name: channelDisplayName(community, folded, idHex),
    }));
  const isFull = roles.length >= MAX_ROLES;
  const holdersOf = (id: string) => roster.grants.filter(({ roleIds }) => roleIds.includes(id)).length;
  const list = (items: readonly string[]) => new Intl.ListFormat(locale, { type: 'conjunction' }).format(items);

  const show = (next?: Screen) => {
    setError(undefined);
    setOffer(undefined);
    setScreen(next);
  };
  const save = async (role: Role) => {
    setError(undefined);
    try {
      await saveRole({ role });
      toast({ title: formatMessage(ROLE_TEXTS.saved) });
      show();
    } catch (cause) {
      setError(reasonOr(cause, formatMessage(ROLE_TEXTS.saveFailed)));
    }
  };

  const write = async (moves: readonly Role[]) => {
    let done = 0;
    try {
      for (const role of moves) {
        await saveRole({ role });
        done++;
      }
    } catch (cause) {
      const moved = new Map(moves.slice(0, done).map((role) => [role.roleId, role]));
      const shared = sharedPositions(roles.map((role) => moved.get(role.roleId) ?? role));
      const values = { why: reasonOr(cause, formatMessage(ORDER.failed)), done, total: moves.length };
      setError(
        shared.length > 0
          ? formatMessage(ORDER.partialShared, { ...values, positions: list(shared.map(String)) })
          : formatMessage(ORDER.partial, values),
      );
    }
  };
  const reorder = async (requested: readonly Role[]) => {
    show();
    const plan = planRoleOrder(actor, roles, requested);
    if (plan.kind === 'moves') return write(plan.moves);
    if (plan.kind === 'crossesRank') return setError(formatMessage(ORDER.crossesRank));
    if (plan.kind === 'nothing') return undefined;
    const { peers, position, role, winner } = plan;
    setError(
      formatMessage(ORDER.impossible, {
        role: role.name,
        position,
        peers: list(peers.map(({ name }) => name)),
        count: peers.length,
        winner: winner.name,
      }),
    );
    return planEvenPositions(actor, requested) && setOffer(requested);
  };
  const evenOut = async (wanted: readonly Role[]) => {
    const present = wanted.flatMap(({ roleId }) => roles.find((role) => role.roleId === roleId) ?? []);
    const isSame = present.length === wanted.length && present.length === roles.length;
    const moves = isSame && planEvenPositions(actor, present);
    show();
    if (moves) await write(moves);
    else setError(formatMessage(ORDER.rolesChanged));
  };

  if (screen) {
    const known = findRole(roster, screen.role.roleId);
    const role = known ?? screen.role;
    if (screen.kind === 'revoke') return <RevokeRole {...{ actor, community, role }} onClose={() => show()} />;
    return (
      <RoleEditor
        key={role.roleId}
        {...{ channels, error, role }}
        holders={holdersOf(role.roleId)}
        saving={isSaving}
        canRevoke={known !== undefined && mayActAt(actor, role.position)}
        onSave={(next) => void save(next)}
        onRevoke={() => show({ kind: 'revoke', role })}
        onCancel={() => show()}
      />
    );
  }
  const create = () => {
    const position = Math.max(1, ...roles.map((role) => role.position)) + 1;
    const role: Role = {
      roleId: newRoleId(),
      name: 'New role',
      position,
      permissions: 0n,
      scope: { kind: 'server' },
      color: 0,
    };
    show({ kind: 'edit', role });
  };
  return (
    <div className="grid grid-cols-1 gap-4">
      {me === owner && folded && <RankedRolesSwitch community={community} />}
      <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.intro)}</p>
      {error && (
        <Alert variant="destructive" className="grid gap-3">
          {error}
          {offer && (
            <>
              <p>{formatMessage(ORDER.offer)}</p>
              <Button className="justify-self-start" busy={isSaving} onClick={() => void evenOut(offer)}>
                {formatMessage(isSaving ? ORDER.evening : ORDER.evenOut)}
              </Button>
            </>
          )}
        </Alert>
      )}
      {roles.length === 0 && <p className="text-muted-foreground">{formatMessage(MESSAGES.empty)}</p>}
      <RoleRows
        {...{ holdersOf, roles }}
        mayMove={({ position }) => mayActAt(actor, position)}
        mayDisplace={() => true}
        isBusy={isSaving}
        chipOf={(role) => <ScopeChip {...{ channels, role }} />}
        onOpen={(role) => show({ kind: 'edit', role })}
        onReorder={(next) => void reorder(next)}
      />
      {isFull && (
        <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.limitReached, { max: MAX_ROLES })}</p>
      )}
      <Button className="justify-self-start" disabled={!folded || isSaving || isFull} onClick={create}>
        {formatMessage(ROLE_TEXTS.create)}
      </Button>
    </div>
  );
}

interface ScopeChipProps {
  readonly role: Role;
  readonly channels: readonly RoleChannel[];
}

/** The channel to which the role is limited. */
function ScopeChip({ channels, role: { scope } }: ScopeChipProps) {
  const { formatMessage } = useAppIntl();
  const channel = scope.kind === 'channel' && channels.find(({ idHex }) => idHex === scope.channelId.toLowerCase());
  if (!channel) return null;
  const { isPrivate, name } = channel;
  return (
    <Pill title={formatMessage(isPrivate ? MESSAGES.accessRole : MESSAGES.scoped, { channel: name })}>
      {isPrivate ? (
        <Lock role="img" aria-label={formatMessage(MESSAGES.privateAccess)} className="size-3" />
      ) : (
        <Hash aria-hidden className="size-3" />
      )}
      <span className="truncate">{name}</span>
    </Pill>
  );
}
