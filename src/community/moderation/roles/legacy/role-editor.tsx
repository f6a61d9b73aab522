import { Hash, Lock, UserX } from 'lucide-react';
import { useId, useState } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Alert } from '#src/shell/ui/status/alert.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { moveMessagesAllowed } from '#src/community/protocol/roster/move-messages.ts';
import { PERMISSION_CATALOG } from '#src/community/protocol/roster/permission-catalog.ts';
import type { Role } from '#src/community/protocol/types.ts';
import { mergeFields, mergeRights } from '../merge-rights.ts';
import { CheckRow, PermissionRows, RoleColorField, RoleNameField } from '../role-form.tsx';
import { DISPLAY_TEXTS } from '../role-texts.ts';

const MESSAGES = messageDescriptorMap({
  colourBlack: {
    id: 'rolesView.colourBlack',
    defaultMessage: 'Pure black stands for no colour of its own. For one that is nearly black take #010101.',
  },
  revoke: { id: 'rolesView.revokeRole', defaultMessage: 'Revoke role' },
  revokeTitle: {
    id: 'rolesView.revokeTitle',
    defaultMessage: 'Take it from every member (the role itself stays)',
  },
  save: { id: 'rolesView.saveRole', defaultMessage: 'Save role' },
  saving: { id: 'rolesView.saving', defaultMessage: 'Saving...' },
});
const SCOPE = messageDescriptorMap({
  scope: { id: 'rolesView.scope', defaultMessage: 'Scope' },
  entireCommunity: { id: 'rolesView.entireCommunity', defaultMessage: 'Entire community' },
  privateChannel: { id: 'rolesView.privateChannel', defaultMessage: 'Private channel' },
  grantsAccess: { id: 'rolesView.grantsAccess', defaultMessage: '· grants access' },
  deletedChannel: { id: 'rolesView.deletedChannel', defaultMessage: 'A deleted channel' },
  aboutDeleted: {
    id: 'rolesView.scopeDeleted',
    defaultMessage:
      'The channel this role was scoped to has been deleted. Saving keeps the role as it is; pick a scope above to move it.',
  },
  aboutPrivate: {
    id: 'rolesView.scopePrivate',
    defaultMessage:
      "Holders of this role can read <b>#{channel}</b>. Scoping a role to a private channel is how it grants access: whoever gets the role can read the channel, and whoever loses it can't read on.",
  },
  aboutPublic: {
    id: 'rolesView.scopeChannel',
    defaultMessage: 'This says which channel the role opens. The permissions below still count everywhere.',
  },
  aboutServer: { id: 'rolesView.scopeServer', defaultMessage: 'Permissions apply across the whole community.' },
  bitsWarning: {
    id: 'rolesView.scopeBitsWarning',
    defaultMessage:
      'These permissions count <b>in the whole community</b>, not only in #{channel}. Manage roles, Manage channels, Manage community, Ban, Create invites and Pin messages also make the holder staff. For access alone, leave every box unchecked.',
  },
});
/** A question, an empty line, and the consequences. */
const QUESTIONS = messageDescriptorMap({
  rescope: {
    id: 'rolesView.confirmRescope',
    defaultMessage:
      "Move this role off #{channel}?\n\nIt is part of #{channel}'s access list. Holders will no longer count as members of the channel, but they keep the key they already have. Change the channel's key (community settings, channel access) to cut them off from what's said next.",
  },
  gainsAccess: {
    id: 'rolesView.confirmGainsAccess',
    defaultMessage:
      "Make this an access role for #{channel}?\n\n{count, plural, one {Its holder} other {Its # holders}} may read #{channel} from now on, but a save does NOT send them the channel key. Re-grant the role from the member list (or the channel's Add members) to deliver it.",
  },
});

const SERVER = 'server';
const CATALOG = PERMISSION_CATALOG.filter(({ rankedRoles }) => !rankedRoles);

const shownFields = ({ color, display, name }: Role) => ({ name, color, display: display === true });
const scopeOf = (scope: string): Role['scope'] =>
  scope === SERVER ? { kind: 'server' } : { kind: 'channel', channelId: scope };

export interface RoleChannel {
  readonly idHex: ChannelId;
  readonly name: string;
  readonly isPrivate: boolean;
}

export interface RoleEditorProps {
  /** The current role, even if others change it while the form is open. */
  readonly role: Role;
  /** Without deleted channels. */
  readonly channels: readonly RoleChannel[];
  readonly holders: number;
  readonly saving: boolean;
  readonly error: string | undefined;
  readonly canRevoke: boolean;
  readonly onSave: (role: Role) => void;
  readonly onRevoke: () => void;
  readonly onCancel: () => void;
}

export function RoleEditor({
  canRevoke,
  channels,
  error,
  holders,
  onCancel,
  onRevoke,
  onSave,
  role,
  saving,
}: RoleEditorProps) {
  const { formatMessage } = useAppIntl();
  const [opened] = useState(role);
  const [name, setName] = useState(role.name);
  const [color, setColor] = useState(role.color);
  const [pickedBlack, setPickedBlack] = useState(false);
  const startScope = opened.scope.kind === 'channel' ? opened.scope.channelId.toLowerCase() : SERVER;
  const [scope, setScope] = useState(startScope);
  const [display, setDisplay] = useState(role.display === true);
  const [permissions, setPermissions] = useState(role.permissions);
  const [movesMessages, setMovesMessages] = useState(() => moveMessagesAllowed(role));
  const [ask, question] = useQuestion();
  const channelAt = (id: string) => channels.find(({ idHex }) => idHex === id);
  const channel = channelAt(scope);

  const confirm = (text: string) => {
    const [title = '', description = ''] = text.split('\n\n');
    return ask({ title, description, confirmLabel: formatMessage(COMMON_MESSAGES.continue) });
  };
  const submit = async () => {
    const left = scope !== startScope && channelAt(startScope);
    if (left && left.isPrivate && !(await confirm(formatMessage(QUESTIONS.rescope, { channel: left.name })))) return;
    if (scope !== startScope && channel?.isPrivate && holders > 0) {
      const values = { channel: channel.name, count: holders };
      if (!(await confirm(formatMessage(QUESTIONS.gainsAccess, values)))) return;
    }
    const { display: _, ...kept } = role;
    const shown = mergeFields(shownFields(opened), shownFields(role), { name, color, display });
    onSave({
      ...kept,
      ...mergeRights(opened, role, { permissions, movesMessages }),
      name: shown.name.trim(),
      color: shown.color,
      ...(scope !== startScope && { scope: scopeOf(scope) }),
      ...(shown.display && { display: true }),
    });
  };
  return (
    <form
      className="grid max-w-xl grid-cols-1 gap-5"
      onSubmit={(event) => {
        event.preventDefault();
        if (!saving) void submit();
      }}
    >
      <RoleNameField value={name} onChange={setName} />
      <RoleColorField
        color={color}
        disabled={saving}
        note={pickedBlack ? formatMessage(MESSAGES.colourBlack) : undefined}
        onChange={(picked, isReset) => {
          setColor(picked);
          setPickedBlack(picked === 0 && !isReset);
        }}
      />
      <ScopeField {...{ channels, scope }} onChange={setScope} />
      <CheckRow
        label={DISPLAY_TEXTS.display}
        hint={DISPLAY_TEXTS.displayHint}
        checked={display}
        onChange={setDisplay}
      />
      <PermissionRows
        catalog={CATALOG}
        permissions={permissions}
        disabled={false}
        mayGive={() => true}
        onChange={setPermissions}
        movesMessages={movesMessages}
        onMovesMessages={setMovesMessages}
      >
        {channel && (
          <p className="pb-2 text-sm text-warning">
            <AppMessage
              {...SCOPE.bitsWarning}
              values={{ channel: channel.name, b: (parts) => <strong>{parts}</strong> }}
            />
          </p>
        )}
      </PermissionRows>
      <div className="-bottom-4 grid gap-3 bg-background py-4 tall:sticky">
        {error && <Alert variant="destructive">{error}</Alert>}
        <div className="flex flex-wrap justify-end gap-2">
          {canRevoke && (
            <IconButton
              label={formatMessage(MESSAGES.revoke)}
              data-tip={formatMessage(MESSAGES.revokeTitle)}
              disabled={saving}
              className="me-auto size-10 text-destructive"
              onClick={onRevoke}
            >
              <UserX />
            </IconButton>
          )}
          <Button variant="ghost" disabled={saving} onClick={onCancel}>
            {formatMessage(COMMON_MESSAGES.cancel)}
          </Button>
          <Button type="submit" variant="primary" busy={saving}>
            {formatMessage(saving ? MESSAGES.saving : MESSAGES.save)}
          </Button>
        </div>
      </div>
      {question}
    </form>
  );
}

interface ScopeFieldProps {
  readonly channels: readonly RoleChannel[];
  /** A channel's id, or "server". */
  readonly scope: string;
  readonly onChange: (scope: string) => void;
}

function ScopeField({ channels, onChange, scope }: ScopeFieldProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  const channel = channels.find(({ idHex }) => idHex === scope);
  const isDeleted = scope !== SERVER && !channel;
  return (
    <div className="grid gap-1.5">
      <Label id={id}>{formatMessage(SCOPE.scope)}</Label>
      <Select value={scope} onValueChange={onChange}>
        <SelectTrigger aria-labelledby={id}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value={SERVER}>{formatMessage(SCOPE.entireCommunity)}</SelectItem>
          {isDeleted && <SelectItem value={scope}>{formatMessage(SCOPE.deletedChannel)}</SelectItem>}
          {channels.map(({ idHex, isPrivate, name }) => (
            <SelectItem key={idHex} value={idHex}>
              <span className="flex items-center gap-1.5">
                {isPrivate ? (
                  <Lock role="img" aria-label={formatMessage(SCOPE.privateChannel)} className="size-3.5" />
                ) : (
                  <Hash aria-hidden className="size-3.5" />
                )}
                {name} {isPrivate && formatMessage(SCOPE.grantsAccess)}
              </span>
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      <p className="text-sm text-muted-foreground">
        {isDeleted && formatMessage(SCOPE.aboutDeleted)}
        {scope === SERVER && formatMessage(SCOPE.aboutServer)}
        {channel && !channel.isPrivate && formatMessage(SCOPE.aboutPublic)}
        {channel?.isPrivate && (
          <AppMessage
            {...SCOPE.aboutPrivate}
            values={{ channel: channel.name, b: (parts) => <strong className="text-foreground">{parts}</strong> }}
          />
        )}
      </p>
    </div>
  );
}
