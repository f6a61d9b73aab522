import { UsersRound } from 'lucide-react';
import { useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { messageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Alert } from '#src/shell/ui/status/alert.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { RoleFields } from '#src/community/admin/roles/ranked/plan-roles.ts';
import { type RankedActor, rankedActor } from '#src/community/admin/roles/ranked/ranked-edit.ts';
import { rankedRolesInOrder, roleBelowNew, roleHolders } from '#src/community/admin/roles/ranked/role-order.ts';
import { useRankedRoles } from '#src/community/admin/roles/use-ranked-roles.ts';
import { findRole } from '#src/community/protocol/roster/member-permissions.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, LOWEST_POSITION } from '#src/community/protocol/roster/permissions.ts';
import { MAX_ROLES } from '#src/community/protocol/roster/role-index.ts';
import { defaultStaffRoleTemplate, staffRolePositionFor } from '#src/community/protocol/roster/staff-tiers.ts';
import type { StaffTier } from '#src/community/protocol/roster/staff-tier-of.ts';
import type { Community, ControlState, Hex64, Role } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { RankedChangeProgress } from './ranked-change-progress.tsx';
import { RankedRoleEditor, type RankedRoleEditorProps } from './ranked-role-editor.tsx';
import { focusAtFirst } from './role-form.tsx';
import { RoleRows } from './role-rows.tsx';
import { ROLE_TEXTS } from './role-texts.ts';

const MESSAGES = messageDescriptorMap({
  intro: {
    id: 'rankedRolesView.intro',
    defaultMessage:
      'A role says what its holders may do. Those higher in the list stand above those below. Drag to reorder.',
  },
  everyoneHint: { id: 'rankedRolesView.everyoneHint', defaultMessage: 'Every member' },
  limitReached: {
    id: 'rankedRolesView.limitReached',
    defaultMessage: 'This community has reached the limit of {max} roles. Delete one to make room.',
  },
  deleted: { id: 'rankedRolesView.deleted', defaultMessage: 'Role deleted' },
  deleteFailed: { id: 'rankedRolesView.deleteFailed', defaultMessage: "Couldn't delete the role." },
  moveFailed: { id: 'rankedRolesView.moveFailed', defaultMessage: "Couldn't move the role." },
  newRoleName: { id: 'rankedRolesView.newRoleName', defaultMessage: 'New role' },
});
const SWITCH = messageDescriptorMap({
  unfinished: {
    id: 'rankedRolesView.finishSwitch',
    defaultMessage:
      "The switch to ranked roles didn't finish: {count, plural, one {# change is} other {# changes are}} still to publish, among them how channels are sorted into categories.",
  },
  finish: { id: 'rankedRolesView.finishSwitchNow', defaultMessage: 'Finish now' },
  finished: { id: 'rankedRolesView.switchFinished', defaultMessage: 'Switch to ranked roles finished' },
  failed: { id: 'rankedRolesView.finishFailed', defaultMessage: "Couldn't finish the switch. Try again." },
});
const TEMPLATE = messageDescriptorMap({
  label: { id: 'rankedRolesView.template', defaultMessage: 'Start from' },
  blank: { id: 'rankedRolesView.templateBlank', defaultMessage: 'Blank' },
  admin: { id: 'rankedRolesView.templateAdmin', defaultMessage: 'Admin' },
  moderator: { id: 'rankedRolesView.templateModerator', defaultMessage: 'Moderator' },
});
const TEMPLATE_HINTS = messageDescriptorMap({
  admin: { id: 'rankedRolesView.templateAdminHint', defaultMessage: 'Every permission, ranked just beneath you.' },
  moderator: {
    id: 'rankedRolesView.templateModeratorHint',
    defaultMessage: 'Kicking, banning, hiding messages and keeping order in calls, ranked beneath any Admin role.',
  },
});

const STANDS_ABOVE = messageDescriptor({
  id: 'rankedRolesView.standsAbove',
  defaultMessage: 'It will stand above {role}. You can drag it down in the list.',
});

type Template = StaffTier | 'blank';
type Edited =
  | { readonly kind: 'everyone' }
  | { readonly kind: 'role'; readonly role: Role }
  | { readonly kind: 'new'; readonly template: Template };

const EVERYONE = '@everyone';

/** Creates, edits, reorders and deletes ranked roles. */
export function RankedRolesView({ community }: { readonly community: Community }) {
  const { formatMessage } = useAppIntl();
  const { me } = useCommunityPage();
  const ranked = useRankedRoles(community);
  const { folded, isSaving } = ranked;
  const [error, setError] = useState<string>();
  const [edited, setEdited] = useState<Edited>();
  // The role that was last open, which gets the focus back in the list.
  const [left, setLeft] = useState<string>();
  const roles = folded ? rankedRolesInOrder(folded) : [];
  const actor = folded && me && actorOf(folded, me);
  const outranks = ({ position }: Role) => actor?.outranks(position) ?? false;
  const isFull = roles.length >= MAX_ROLES;

  /** Resolves to whether the action succeeded. */
  const attempt = async (action: () => Promise<unknown>, fallback: string): Promise<boolean> => {
    setError(undefined);
    try {
      await action();
      return true;
    } catch (cause) {
      setError(reasonOr(cause, fallback));
      return false;
    }
  };
  const close = () => {
    setError(undefined);
    setLeft(edited && keyOf(edited));
    setEdited(undefined);
  };
  const save = async (target: Edited, fields: RoleFields) => {
    const action = () => {
      if (target.kind === 'everyone') return ranked.setEveryone({ permissions: fields.permissions });
      if (target.kind === 'role') return ranked.editRole({ roleId: target.role.roleId, fields });
      return ranked.createRole({ ...fields, ...(target.template !== 'blank' && { template: target.template }) });
    };
    if (!(await attempt(action, formatMessage(ROLE_TEXTS.saveFailed)))) return;
    toast({ title: formatMessage(ROLE_TEXTS.saved) });
    close();
  };
  const remove = async (roleId: Hex64) => {
    if (!(await attempt(() => ranked.deleteRole({ roleId }), formatMessage(MESSAGES.deleteFailed)))) return;
    toast({ title: formatMessage(MESSAGES.deleted) });
    close();
    setLeft('new');
  };
  const reorder = (next: readonly Role[]) =>
    void attempt(
      () => ranked.reorderRoles({ ordered: next.map(({ roleId }) => roleId) }),
      formatMessage(MESSAGES.moveFailed),
    );

  if (edited) {
    const startOf = (next: Edited) => editorStart(next, folded, me, actor, formatMessage(MESSAGES.newRoleName));
    return (
      <RankedRoleEditor
        key={keyOf(edited)}
        {...startOf(edited)}
        header={
          edited.kind === 'new'
            ? (restart) => (
                <TemplateChooser
                  template={edited.template}
                  disabled={isSaving}
                  mayUse={(tier) => mayUseTemplate(tier, folded, me, actor)}
                  below={belowNewRole(edited.template, folded, me)?.name}
                  onChange={(template) => {
                    const next = { kind: 'new', template } as const;
                    setEdited(next);
                    restart(startOf(next).initial);
                  }}
                />
              )
            : undefined
        }
        saving={isSaving}
        published={ranked.published}
        planned={ranked.planned}
        error={error}
        onSave={(fields) => void save(edited, fields)}
        onDelete={() => edited.kind === 'role' && void remove(edited.role.roleId)}
        onCancel={close}
      />
    );
  }
  const open = (next: Edited) => {
    setError(undefined);
    setEdited(next);
  };
  return (
    <div className="grid grid-cols-1 gap-4">
      <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.intro)}</p>
      {error && <Alert variant="destructive">{error}</Alert>}
      {ranked.activationLeft > 0 && <UnfinishedSwitch ranked={ranked} attempt={attempt} />}
      <div className="grid grid-cols-1 gap-1">
        <RoleRows
          roles={roles}
          holdersOf={(roleId) => (folded ? roleHolders(folded, roleId).length : 0)}
          mayMove={outranks}
          mayDisplace={outranks}
          isBusy={isSaving}
          onOpen={(role) => open({ kind: 'role', role })}
          onReorder={reorder}
          focused={left}
        />
        <button
          ref={left === 'everyone' ? focusAtFirst : undefined}
          type="button"
          className="flex min-h-11 items-center gap-2 rounded-sm bg-wash ps-10 pe-3 text-start touch:ps-13"
          onClick={() => open({ kind: 'everyone' })}
        >
          <UsersRound aria-hidden className="size-4" />
          {EVERYONE}
          <span className="ms-auto text-sm text-muted-foreground">{formatMessage(MESSAGES.everyoneHint)}</span>
        </button>
      </div>
      {isFull && (
        <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.limitReached, { max: MAX_ROLES })}</p>
      )}
      <Button
        ref={left === 'new' ? focusAtFirst : undefined}
        className="justify-self-start"
        disabled={!actor || isFull || isSaving}
        onClick={() => open({ kind: 'new', template: 'blank' })}
      >
        {formatMessage(ROLE_TEXTS.create)}
      </Button>
      {isSaving && <RankedChangeProgress planned={ranked.planned} published={ranked.published} />}
    </div>
  );
}

interface UnfinishedSwitchProps {
  readonly ranked: ReturnType<typeof useRankedRoles>;
  readonly attempt: (action: () => Promise<unknown>, fallback: string) => Promise<boolean>;
}

function UnfinishedSwitch({ attempt, ranked }: UnfinishedSwitchProps) {
  const { formatMessage } = useAppIntl();
  const { activate, activationLeft, isActivating, planned, published } = ranked;
  const finish = async () => {
    const isDone = await attempt(
      () => activate({ everyone: DEFAULT_EVERYONE_PERMISSIONS }),
      formatMessage(SWITCH.failed),
    );
    if (isDone) toast({ title: formatMessage(SWITCH.finished) });
  };
  return (
    <div className="grid gap-3 rounded-sm bg-wash px-4 py-3">
      <p className="text-warning">{formatMessage(SWITCH.unfinished, { count: activationLeft })}</p>
      <Button className="justify-self-start" busy={isActivating} onClick={() => void finish()}>
        {formatMessage(SWITCH.finish)}
      </Button>
      {isActivating && <RankedChangeProgress {...{ planned, published }} />}
    </div>
  );
}

interface TemplateChooserProps {
  readonly template: Template;
  readonly disabled: boolean;
  readonly mayUse: (tier: StaffTier) => boolean;
  /** The highest role that will stand below the new one. */
  readonly below: string | undefined;
  readonly onChange: (template: Template) => void;
}

function TemplateChooser({ below, disabled, mayUse, onChange, template }: TemplateChooserProps) {
  const { formatMessage } = useAppIntl();
  const label = formatMessage(TEMPLATE.label);
  return (
    <div className="grid gap-1.5">
      <span aria-hidden className="font-medium">
        {label}
      </span>
      <SegmentedChoice
        label={label}
        value={template}
        disabled={disabled}
        options={(['blank', 'admin', 'moderator'] as const).map((value) => ({
          value,
          label: formatMessage(TEMPLATE[value]),
          disabled: value !== 'blank' && !mayUse(value),
        }))}
        onChange={onChange}
      />
      {template !== 'blank' && (
        <p className="text-sm text-muted-foreground">
          {formatMessage(TEMPLATE_HINTS[template])} {below && formatMessage(STANDS_ABOVE, { role: below })}
        </p>
      )}
    </div>
  );
}

function actorOf(state: ControlState, me: Pubkey): RankedActor | undefined {
  try {
    return rankedActor(state, me);
  } catch {
    return undefined; // The user may only view the roles.
  }
}

const keyOf = (edited: Edited): string => (edited.kind === 'role' ? edited.role.roleId : edited.kind);

function mayUseTemplate(
  tier: StaffTier,
  state: ControlState | undefined,
  me: Pubkey | undefined,
  actor: RankedActor | undefined,
): boolean {
  if (!state || !me || !actor) return false;
  const position = staffRolePositionFor(state.roster, me, state.ownerHex, tier);
  return actor.supports(position, defaultStaffRoleTemplate(tier).permissions);
}

const belowNewRole = (template: Template, state: ControlState | undefined, me: Pubkey | undefined): Role | undefined =>
  template !== 'blank' && state && me ? roleBelowNew(state, me, template) : undefined;

/** The form's initial values, and what the user may do in it. */
function editorStart(
  edited: Edited,
  state: ControlState | undefined,
  me: Pubkey | undefined,
  actor: RankedActor | undefined,
  newName: string,
): Pick<RankedRoleEditorProps, 'everyone' | 'initial' | 'holders' | 'mayGive' | 'canDelete'> {
  const mayGiveAt = (position: number) => (bit: bigint) => actor?.supports(position, bit) ?? false;
  const fresh = { holders: 0, canDelete: false };
  if (edited.kind === 'everyone') {
    const initial = { name: EVERYONE, color: 0, permissions: state?.roster.everyone ?? 0n };
    return { ...fresh, everyone: true, initial, mayGive: mayGiveAt(LOWEST_POSITION) };
  }
  if (edited.kind === 'role') {
    const { roleId } = edited.role;
    const role = (state && findRole(state.roster, roleId)) ?? edited.role;
    const { position } = role;
    return {
      initial: role,
      holders: state ? roleHolders(state, roleId).length : 0,
      mayGive: mayGiveAt(position),
      canDelete: actor !== undefined && actor.outranks(position) && actor.supports(position, 0n),
    };
  }
  const { template } = edited;
  if (template !== 'blank' && state && me) {
    const position = staffRolePositionFor(state.roster, me, state.ownerHex, template);
    return { ...fresh, initial: defaultStaffRoleTemplate(template), mayGive: mayGiveAt(position) };
  }
  const bottom = Math.max(0, ...(state ? rankedRolesInOrder(state) : []).map(({ position }) => position)) + 1;
  return { ...fresh, initial: { name: newName, color: 0, permissions: 0n }, mayGive: mayGiveAt(bottom) };
}
