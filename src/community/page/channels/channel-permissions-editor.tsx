import { Plus, Shield, UserRound, UsersRound } from 'lucide-react';
import { useState, type CSSProperties, type ReactNode } from 'react';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { toHexPubkey } from '#src/core/nostr/nip19.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useIsMounted } from '#src/shell/ui/use-is-mounted.ts';
import { sortedCategories } from '#src/community/sync/channels/channel-order.ts';
import { rankedRolesInOrder } from '#src/community/admin/roles/ranked/role-order.ts';
import { useRankedRoles } from '#src/community/admin/roles/use-ranked-roles.ts';
import { RankedChangeProgress } from '#src/community/moderation/roles/ranked-change-progress.tsx';
import { PERMISSION_CATALOG } from '#src/community/protocol/roster/permission-catalog.ts';
import { holdsAll, OVERWRITE_PERMISSIONS, PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { roleColorHex } from '#src/chat/timeline/fold/role-color.ts';
import type { ControlState, PermissionOverwrite } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { PermissionScope } from '#src/community/view/page-dialogs.ts';
import {
  EVERYONE_KEY,
  overwriteTargetKey,
  type OverwriteTargetKey,
  parseOverwriteTargetKey,
} from './overwrite-target.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'channelPermissions.title', defaultMessage: 'Permissions' },
  categoryHeading: { id: 'channelPermissions.categoryHeading', defaultMessage: '{name} permissions' },
  categoryDescription: {
    id: 'channelPermissions.categoryDescription',
    defaultMessage: 'Rules here apply to every channel synced to this category.',
  },
  channelHeading: { id: 'channelPermissions.channelHeading', defaultMessage: '#{name} permissions' },
  channelDescription: {
    id: 'channelPermissions.channelDescription',
    defaultMessage:
      'Allow or deny a permission here for everyone, a role or a member, on top of what their roles give them.',
  },
  saved: { id: 'channelPermissions.saved', defaultMessage: 'Permissions saved' },
  saveFailed: { id: 'channelPermissions.saveFailed', defaultMessage: "Couldn't save the permissions." },
  onlyByRole: {
    id: 'channelPermissions.onlyByRole',
    defaultMessage: 'Only a role can allow this, for all channels together.',
  },
  onlyPrivate: {
    id: 'channelPermissions.onlyPrivate',
    defaultMessage: 'This only matters in private channels.',
  },
  staffToo: {
    id: 'channelPermissions.staffToo',
    defaultMessage: 'What you deny everyone, you deny staff too, until one of their roles is allowed it here.',
  },
  ownerEverywhere: {
    id: 'rankedWrites.ownerEverywhere',
    defaultMessage: 'The owner holds every permission everywhere.',
  },
});
const SYNC = messageDescriptorMap({
  follows: { id: 'channelPermissions.follows', defaultMessage: 'Permissions come from' },
  own: { id: 'channelPermissions.own', defaultMessage: "This channel's own rules" },
  category: { id: 'channelPermissions.syncedTo', defaultMessage: 'The {category} category' },
  hint: {
    id: 'channelPermissions.syncedHint',
    defaultMessage:
      "While synced, the category's rules apply here. The rules below are kept and apply again if you switch back.",
  },
  failed: {
    id: 'channelPermissions.syncFailed',
    defaultMessage: "Couldn't change where the permissions come from.",
  },
  unsynced: {
    id: 'channelPermissions.unsyncedChannels',
    defaultMessage:
      '{count, plural, one {# channel in this category uses its own rules.} other {# channels in this category use their own rules.}} Syncing keeps those rules, and they apply again if a channel is switched back.',
  },
  all: { id: 'channelPermissions.syncAll', defaultMessage: 'Sync all channels' },
  allDone: {
    id: 'channelPermissions.syncedAll',
    defaultMessage: '{count, plural, one {# channel synced} other {# channels synced}}',
  },
});
const TARGETS = messageDescriptorMap({
  targets: { id: 'channelPermissions.targets', defaultMessage: 'Roles and members' },
  add: { id: 'channelPermissions.addTarget', defaultMessage: 'Add a role or member' },
  placeholder: { id: 'channelPermissions.memberPlaceholder', defaultMessage: 'Or a profile ID' },
  badMember: { id: 'channelPermissions.badMember', defaultMessage: "That isn't a profile ID." },
  removeRule: { id: 'channelPermissions.removeRule', defaultMessage: 'Remove rule' },
});
const STATES = messageDescriptorMap({
  deny: { id: 'channelPermissions.deny', defaultMessage: 'Deny' },
  inherit: { id: 'channelPermissions.inherit', defaultMessage: 'Inherit' },
  allow: { id: 'channelPermissions.allow', defaultMessage: 'Allow' },
});

type Rule = Pick<PermissionOverwrite, 'allow' | 'deny'>;
type RuleState = keyof typeof STATES;

const EMPTY: Rule = { allow: 0n, deny: 0n };
const SEES_CHANNEL: Rule = { allow: PERMISSIONS.VIEW_CHANNEL, deny: 0n };
const ROWS = PERMISSION_CATALOG.filter(({ bit }) => holdsAll(OVERWRITE_PERMISSIONS, bit));
/** Time-outs apply in all channels, and calls ask for the right to moderate in all of them. */
const ONLY_BY_ROLE =
  PERMISSIONS.MUTE_MEMBERS | PERMISSIONS.DEAFEN_MEMBERS | PERMISSIONS.MOVE_MEMBERS | PERMISSIONS.MODERATE_MEMBERS;
const RULE_STATES: readonly RuleState[] = ['deny', 'inherit', 'allow'];
/** Maximum number of suggested members. Others can be added by their public key. */
const MAX_OFFERED_MEMBERS = 100;
/** Placeholder for "no category", because a select option needs a value. */
const OWN_RULES = 'own';

export interface ChannelPermissionsEditorProps {
  readonly scope: PermissionScope;
  /** Whether selecting a target gives it permission to see the channel, once saved. */
  readonly letsIn?: boolean;
  readonly onClose: () => void;
}

/** Edits the permissions in one channel, or in all channels that are synced with a category. */
export function ChannelPermissionsEditor({ letsIn = false, onClose, scope }: ChannelPermissionsEditorProps) {
  const { formatMessage } = useAppIntl();
  const { community, control } = useCommunityPage();
  const ranked = useRankedRoles(community);
  const { isSaving, planned, published, setOverwrites } = ranked;
  const isSlow = useDelayedFlag(isSaving);
  const [selected, setSelected] = useState<OverwriteTargetKey>(EVERYONE_KEY);
  const [error, setError] = useState<string>();
  const isOpen = useIsMounted();
  const rules = (control?.roster.overwrites ?? []).filter((rule) => rule.scope === scope.idHex);
  const existing = rules.find(({ target }) => overwriteTargetKey(target) === selected);
  const { changes, ruleOf, setRule } = useDrafts(rules);
  const isCategory = scope.kind === 'category';

  const save = async (changed: readonly Change[]) => {
    setError(undefined);
    try {
      await setOverwrites(
        changed.map(([key, { allow, deny }]) => ({
          scope: scope.idHex,
          target: parseOverwriteTargetKey(key),
          allow,
          deny,
        })),
      );
      toast({ title: formatMessage(MESSAGES.saved) });
    } catch (cause) {
      const title = formatMessage(MESSAGES.saveFailed);
      const reason = reasonOr(cause, title);
      if (isOpen()) setError(reason);
      else toast({ title, description: reason, variant: 'destructive' });
    }
  };
  const remove = () => {
    // Otherwise the draft with which the rule was added would become an unsaved change again.
    setRule(selected, EMPTY);
    void save([[selected, EMPTY]]);
  };
  const select = (key: OverwriteTargetKey) => {
    setError(undefined);
    setSelected(key);
    if (letsIn && key !== EVERYONE_KEY && isSameRule(ruleOf(key), EMPTY)) setRule(key, SEES_CHANNEL);
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title)} className="sm:max-w-xl">
        <ChromeDialogHeader
          icon={<Shield />}
          title={formatMessage(isCategory ? MESSAGES.categoryHeading : MESSAGES.channelHeading, { name: scope.name })}
          description={formatMessage(isCategory ? MESSAGES.categoryDescription : MESSAGES.channelDescription)}
        />
        {control &&
          (isCategory ? (
            <CategorySync {...{ control, ranked, scope }} onError={setError} />
          ) : (
            <ChannelSync {...{ control, ranked, scope }} onError={setError} />
          ))}
        {control && <Targets {...{ changes, control, rules, selected }} onSelect={select} onError={setError} />}
        <section className="grid grid-cols-1 gap-1">
          <div className="flex min-h-8 items-center justify-between gap-2">
            <h3 className="min-w-0 truncate font-medium">{control && <TargetName {...{ control }} of={selected} />}</h3>
            {existing && (
              <Button size="small" variant="ghost" disabled={isSaving} onClick={remove}>
                {formatMessage(TARGETS.removeRule)}
              </Button>
            )}
          </div>
          {selected === EVERYONE_KEY && (
            <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.staffToo)}</p>
          )}
          <RuleRows
            rule={ruleOf(selected)}
            isPublic={control?.channels.get(scope.idHex)?.isPrivate === false}
            disabled={isSaving}
            onChange={(rule) => setRule(selected, rule)}
          />
        </section>
        {isSlow && <RankedChangeProgress {...{ planned, published }} />}
        <ChromeDialogFooter className="relative bottom-0 bg-[hsl(var(--chrome))] py-2 before:absolute before:inset-x-0 before:bottom-full before:h-4 before:bg-linear-to-t before:from-[hsl(var(--chrome))] tall:sticky">
          {error && <ErrorLine className="basis-full">{error}</ErrorLine>}
          <Button variant="ghost" disabled={isSaving} onClick={onClose}>
            {formatMessage(COMMON_MESSAGES.close)}
          </Button>
          <Button
            variant="primary"
            busy={isSaving}
            // `aria-disabled` keeps the focus on the button after saving.
            aria-disabled={changes.length === 0}
            onClick={() => changes.length > 0 && void save(changes)}
          >
            {formatMessage(COMMON_MESSAGES.save)}
          </Button>
        </ChromeDialogFooter>
      </ChromeDialogContent>
    </Dialog>
  );
}

type Change = readonly [target: OverwriteTargetKey, rule: Rule];

/** Unsaved changes by target. A draft is discarded when the stored rule of its target changes. */
function useDrafts(rules: readonly PermissionOverwrite[]) {
  const [drafts, setDrafts] = useState<ReadonlyMap<OverwriteTargetKey, { readonly rule: Rule; readonly base: Rule }>>(
    new Map(),
  );
  const storedOf = (key: OverwriteTargetKey): Rule =>
    rules.find(({ target }) => overwriteTargetKey(target) === key) ?? EMPTY;
  const ruleOf = (key: OverwriteTargetKey): Rule => {
    const [draft, stored] = [drafts.get(key), storedOf(key)];
    return draft && isSameRule(draft.base, stored) ? draft.rule : stored;
  };
  const changes = [...drafts.keys()]
    .map((key): Change => [key, ruleOf(key)])
    .filter(([key, rule]) => !isSameRule(rule, storedOf(key)))
    // Saves the rule for everyone last, so that members with their own rule don't lose access in between.
    .toSorted(([a], [b]) => Number(a === EVERYONE_KEY) - Number(b === EVERYONE_KEY));
  const setRule = (key: OverwriteTargetKey, rule: Rule) =>
    setDrafts((current) => new Map(current).set(key, { rule, base: storedOf(key) }));
  return { changes, ruleOf, setRule };
}

const isSameRule = (a: Rule, b: Rule): boolean => a.allow === b.allow && a.deny === b.deny;

interface SyncProps {
  readonly control: ControlState;
  readonly ranked: ReturnType<typeof useRankedRoles>;
  readonly scope: PermissionScope;
  readonly onError: (text: string | undefined) => void;
}

function ChannelSync({ control, onError, ranked: { isSaving, setSync }, scope }: SyncProps) {
  const { formatMessage } = useAppIntl();
  const followed = control.roster.syncs?.get(scope.idHex);
  const categories = sortedCategories(control).map(({ idHex, name }) => ({ idHex, name: name || idHex.slice(0, 8) }));
  // Channels stay synced with a deleted category.
  if (followed && !categories.some(({ idHex }) => idHex === followed))
    categories.push({ idHex: followed, name: followed.slice(0, 8) });
  const follow = async (category: string) => {
    onError(undefined);
    try {
      await setSync({ channelIdHex: scope.idHex as ChannelId, ...(category !== OWN_RULES && { category }) });
    } catch (cause) {
      onError(reasonOr(cause, formatMessage(SYNC.failed)));
    }
  };
  const label = formatMessage(SYNC.follows);
  return (
    <div className="grid grid-cols-1 gap-1.5">
      <span aria-hidden className="font-medium">
        {label}
      </span>
      <Select value={followed ?? OWN_RULES} disabled={isSaving} onValueChange={(next) => void follow(next)}>
        <SelectTrigger aria-label={label}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value={OWN_RULES}>{formatMessage(SYNC.own)}</SelectItem>
          {categories.map(({ idHex, name }) => (
            <SelectItem key={idHex} value={idHex}>
              {formatMessage(SYNC.category, { category: name })}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      {followed && <p className="text-sm text-warning">{formatMessage(SYNC.hint)}</p>}
    </div>
  );
}

function CategorySync({ control, onError, ranked: { isSaving, syncChannels }, scope }: SyncProps) {
  const { formatMessage } = useAppIntl();
  const { channels } = useCommunityPage();
  const channelIds = channels
    .filter(({ categoryId, idHex }) => categoryId === scope.idHex && control.roster.syncs?.get(idHex) !== scope.idHex)
    .map(({ idHex }) => idHex);
  const count = channelIds.length;
  if (count === 0) return null;
  const syncAll = async () => {
    onError(undefined);
    try {
      await syncChannels({ channelIds, category: scope.idHex });
      toast({ title: formatMessage(SYNC.allDone, { count }) });
    } catch (cause) {
      onError(reasonOr(cause, formatMessage(SYNC.failed)));
    }
  };
  return (
    <div className="grid gap-2 rounded-sm bg-wash px-3 py-2.5">
      <p className="text-sm text-muted-foreground">{formatMessage(SYNC.unsynced, { count })}</p>
      <Button size="small" className="justify-self-start" disabled={isSaving} onClick={() => void syncAll()}>
        {formatMessage(SYNC.all)}
      </Button>
    </div>
  );
}

interface TargetsProps {
  readonly changes: readonly Change[];
  readonly control: ControlState;
  readonly rules: readonly PermissionOverwrite[];
  readonly selected: OverwriteTargetKey;
  readonly onSelect: (key: OverwriteTargetKey) => void;
  readonly onError: (text: string | undefined) => void;
}

/** Lists the targets with rules, and those that can be added. */
function Targets({ changes, control, onError, onSelect, rules, selected }: TargetsProps) {
  const { formatMessage } = useAppIntl();
  const { members, owner } = useCommunityPage();
  const [typed, setTyped] = useState('');
  const ruled = rules.map(({ target }) => overwriteTargetKey(target));
  const shown = [...new Set([EVERYONE_KEY, ...ruled, ...changes.map(([key]) => key), selected])];
  const offered = [
    ...rankedRolesInOrder(control).map(({ roleId }) => `role:${roleId}`),
    ...members
      .filter((member) => member !== owner)
      .slice(0, MAX_OFFERED_MEMBERS)
      .map((member) => `member:${member}`),
  ].filter((key) => !shown.includes(key));
  const label = formatMessage(TARGETS.targets);
  const addTyped = () => {
    const pubkey = toHexPubkey(typed.trim().replace(/^nostr:/, ''));
    if (!pubkey) return onError(formatMessage(TARGETS.badMember));
    if (pubkey === owner) return onError(formatMessage(MESSAGES.ownerEverywhere));
    setTyped('');
    return onSelect(`member:${pubkey}`);
  };
  return (
    <section className="grid grid-cols-1 gap-2">
      <h3 className="font-medium">{label}</h3>
      <SegmentedChoice
        label={label}
        value={selected}
        options={shown.map((key) => ({ value: key, label: <TargetName {...{ control }} of={key} withIcon /> }))}
        onChange={onSelect}
      />
      <div className="grid grid-cols-1 gap-2 sm:grid-cols-2">
        {offered.length > 0 && (
          <Select value="" onValueChange={onSelect}>
            <SelectTrigger aria-label={formatMessage(TARGETS.add)}>
              <SelectValue placeholder={formatMessage(TARGETS.add)} />
            </SelectTrigger>
            <SelectContent>
              {offered.map((key) => (
                <SelectItem key={key} value={key}>
                  <TargetName {...{ control }} of={key} withIcon />
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        )}
        <form
          className="flex flex-wrap items-center gap-1.5"
          onSubmit={(event) => {
            event.preventDefault();
            if (typed.trim()) addTyped();
          }}
        >
          <Input
            value={typed}
            aria-label={formatMessage(TARGETS.placeholder)}
            placeholder={formatMessage(TARGETS.placeholder)}
            autoComplete="off"
            spellCheck={false}
            className="min-w-0 grow basis-24"
            onChange={(event) => setTyped(event.currentTarget.value)}
          />
          <Button type="submit" icon={<Plus className="size-4" />} disabled={!typed.trim()}>
            {formatMessage(COMMON_MESSAGES.add)}
          </Button>
        </form>
      </div>
    </section>
  );
}

interface TargetNameProps {
  readonly control: ControlState;
  readonly of: OverwriteTargetKey;
  readonly withIcon?: boolean;
}

function TargetName({ control, of: key, withIcon = false }: TargetNameProps): ReactNode {
  const target = parseOverwriteTargetKey(key);
  if (target.kind === 'everyone') {
    return (
      <span className="flex min-w-0 items-center gap-1.5">
        {withIcon && <UsersRound aria-hidden className="size-3.5" />}@everyone
      </span>
    );
  }
  if (target.kind === 'member') {
    return (
      <span className="flex min-w-0 items-center gap-1.5">
        {withIcon && <UserRound aria-hidden className="size-3.5" />}
        <span className="truncate">
          <UserName pubkey={target.id as Pubkey} />
        </span>
      </span>
    );
  }
  const role = control.roster.roles.find(({ roleId }) => roleId === target.id);
  const tint = role && roleColorHex(role.color);
  return (
    <span className="flex min-w-0 items-center gap-1.5">
      {withIcon && (
        <Shield
          aria-hidden
          className={tint ? 'tinted size-3.5 in-[.btn-primary]:text-inherit' : 'size-3.5'}
          style={{ '--tint': tint } as CSSProperties}
        />
      )}
      <span className="truncate">{role?.name ?? target.id.slice(0, 8)}</span>
    </span>
  );
}

interface RuleRowsProps {
  readonly rule: Rule;
  readonly isPublic: boolean;
  readonly disabled: boolean;
  readonly onChange: (rule: Rule) => void;
}

function RuleRows({ disabled, isPublic, onChange, rule }: RuleRowsProps) {
  const { formatMessage } = useAppIntl();
  const stateOf = (bit: bigint): RuleState => {
    if (holdsAll(rule.allow, bit)) return 'allow';
    return holdsAll(rule.deny, bit) ? 'deny' : 'inherit';
  };
  /** Why a rule for this permission would have no effect. */
  const obstacleTo = (bit: bigint) => {
    if (holdsAll(ONLY_BY_ROLE, bit)) return MESSAGES.onlyByRole;
    return isPublic && bit === PERMISSIONS.READ_MESSAGE_HISTORY ? MESSAGES.onlyPrivate : undefined;
  };
  const set = (bit: bigint, state: RuleState) =>
    onChange({
      allow: state === 'allow' ? rule.allow | bit : rule.allow & ~bit,
      deny: state === 'deny' ? rule.deny | bit : rule.deny & ~bit,
    });
  return (
    <ul className="fade-below divide-y divide-line sm:max-h-[clamp(10rem,100dvh-35rem,18rem)] sm:overflow-y-auto sm:overscroll-contain">
      {ROWS.map(({ bit, hint, label }) => (
        <li key={label.id} className="flex flex-wrap items-center justify-between gap-x-3 gap-y-1.5 py-2">
          <span className="min-w-40 flex-1">
            {formatMessage(label)}
            <span className="block text-sm text-muted-foreground">{formatMessage(obstacleTo(bit) ?? hint)}</span>
          </span>
          <SegmentedChoice
            label={formatMessage(label)}
            value={stateOf(bit)}
            disabled={disabled || obstacleTo(bit) !== undefined}
            options={RULE_STATES.map((state) => ({
              value: state,
              label: formatMessage(STATES[state]),
              isQuiet: state === 'inherit',
            }))}
            onChange={(state) => set(bit, state)}
          />
        </li>
      ))}
    </ul>
  );
}
