import { Globe, KeyRound, Lock, Plus, Shield } from 'lucide-react';
import { useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { type MessageDescriptor, messageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { showWhole } from '#src/shell/ui/focus/show-whole.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { type Question, useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { mintAccessRole } from '#src/community/admin/channels/access-role.ts';
import { publiciseChannel } from '#src/community/admin/channels/change-channel.ts';
import { privatiseChannel } from '#src/community/admin/channels/privatise-channel.ts';
import { useChannelRekey } from '#src/community/admin/keys/use-channel-rekey.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { canViewChannel } from '#src/community/protocol/rules/channel-access.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { LineForm } from './line-form.tsx';
import { useChannelAction } from './use-channel-action.ts';

const ACCESS = messageDescriptorMap({
  public: {
    id: 'communitySettingsView.access.public',
    defaultMessage: "Readable by every member. A public channel's key comes from the community root.",
  },
  rankedPrivate: {
    id: 'communitySettingsView.access.rankedPrivate',
    defaultMessage:
      'Who can read this channel is set by its permissions: allow View channel for a role or a member. Keys follow the change.',
  },
  byRoles: {
    id: 'communitySettingsView.access.readableByRoles',
    defaultMessage: 'Readable by holders of these roles:',
  },
  byNoRole: {
    id: 'communitySettingsView.access.readableByNoRole',
    defaultMessage: 'Readable by holders of no role yet:',
  },
  createBelow: {
    id: 'communitySettingsView.access.noRoleCreateBelow',
    defaultMessage:
      'No role is scoped to this channel, so only the owner and existing key holders can read it. Create one below.',
  },
  createInRoles: {
    id: 'communitySettingsView.access.noRoleCreateInRoles',
    defaultMessage:
      'No role is scoped to this channel, so only the owner and existing key holders can read it. Create one below in Roles, scoped to this channel.',
  },
  grantHint: {
    id: 'communitySettingsView.access.grantHint',
    defaultMessage:
      "Give a member one of these roles and they can read the channel; take it away and they can't read on.",
  },
  notReady: { id: 'tavrinePage.notReady', defaultMessage: 'Not ready.' },
});
const ACTIONS = messageDescriptorMap({
  makePrivate: { id: 'communitySettingsView.access.makePrivate', defaultMessage: 'Make private' },
  confirmPrivate: {
    id: 'tavrinePage.privatise.confirmRanked',
    defaultMessage:
      "Make #{channel} private?\n\nIt gets its own key from here on, and its permissions decide who may read it. Messages already posted stay readable to everyone in the community; a restriction can't be applied backwards.",
  },
  madePrivate: { id: 'tavrinePage.privatise.done', defaultMessage: 'Channel is now private' },
  makePrivateFailed: {
    id: 'communitySettingsView.access.makePrivateFailed',
    defaultMessage: "Couldn't make the channel private",
  },
  makePublic: { id: 'communitySettingsView.access.makePublic', defaultMessage: 'Make public' },
  confirmPublic: {
    id: 'communitySettingsView.access.confirmPublic',
    defaultMessage:
      "Make #{name} public?\n\nEvery member can read what's said there from now on. What was said while it was private stays readable only to those who held its key.",
  },
  madePublic: { id: 'communitySettingsView.access.madePublic', defaultMessage: '#{name} is now public' },
  makePublicFailed: {
    id: 'communitySettingsView.access.makePublicFailed',
    defaultMessage: "Couldn't make the channel public",
  },
  rotate: { id: 'communitySettingsView.access.rotate', defaultMessage: 'Change key' },
  rotateHint: {
    id: 'communitySettingsView.access.rotateHint',
    defaultMessage: 'Gives a new key to those who may read the channel today. Nobody else can read on.',
  },
  confirmRotateRanked: {
    id: 'communitySettingsView.access.confirmRotateRanked',
    defaultMessage:
      "Change #{name}'s key?\n\nIt gets a fresh key delivered only to members its permissions let in right now. Anyone else, including someone who kept a key from an earlier setting, loses access to what's said next.",
  },
  confirmRotate: {
    id: 'communitySettingsView.access.confirmRotate',
    defaultMessage:
      "Change #{name}'s key?\n\nIt gets a fresh key delivered only to members who hold one of its roles right now. Anyone else, including someone who kept a key from an earlier setting, loses access to what's said next.",
  },
  rotated: { id: 'communitySettingsView.access.rotated', defaultMessage: 'Channel key changed' },
  rotateFailed: { id: 'communitySettingsView.access.rotateFailed', defaultMessage: "Couldn't change the key" },
});
const ROLES = messageDescriptorMap({
  newRole: { id: 'communitySettingsView.access.newRole', defaultMessage: 'New role' },
  newRoleHint: {
    id: 'communitySettingsView.access.newRoleHint',
    defaultMessage: 'Creates another role for this channel. Any of its roles gives access.',
  },
  name: { id: 'communitySettingsView.access.roleName', defaultMessage: 'Role name' },
  label: { id: 'communitySettingsView.access.newRoleName', defaultMessage: 'New access role name' },
  create: { id: 'communitySettingsView.access.createRole', defaultMessage: 'Create access role' },
  created: { id: 'tavrinePage.accessRole.created', defaultMessage: 'Access role created' },
  grantHint: { id: 'tavrinePage.accessRole.grantHint', defaultMessage: 'Grant "{role}" to give members access.' },
  createFailed: { id: 'communitySettingsView.access.createRoleFailed', defaultMessage: "Couldn't create the role" },
});

export const PERMISSIONS = messageDescriptor({ id: 'channelPermissions.title', defaultMessage: 'Permissions' });

const MAX_ROLE_NAME = 64;

/** The actions that the user may perform on a channel's access. If none is available, the panel can't be opened. */
export function useAccessRights({ isPrivate }: CommunityChannel) {
  const { can, community, control, isDissolved } = useCommunityPage();
  const { canRekeyChannel } = useChannelRekey(community);
  const isRanked = control?.rankedRoster === true;
  const canManage = can.manageChannels && !isDissolved;
  return {
    permissions: can.manageRoles && !isDissolved && isRanked,
    makePrivate: canManage && !isPrivate && isRanked,
    makePublic: canManage && isPrivate,
    rotate: canRekeyChannel && !isDissolved && isPrivate,
    mintRole: can.manageRoles && !isDissolved && isPrivate && !isRanked,
  };
}

export interface ChannelAccessPanelProps {
  readonly channel: CommunityChannel;
  readonly onClose: () => void;
}

/** Shows who can read a channel, with actions to change that. */
export function ChannelAccessPanel({ channel, onClose }: ChannelAccessPanelProps) {
  const { formatMessage } = useAppIntl();
  const { community, control, members } = useCommunityPage();
  const { mutateAsync: makePrivate } = useCommunityChange(community, privatiseChannel);
  const { mutateAsync: makePublic } = useCommunityChange(community, publiciseChannel);
  const { rekeyChannel } = useChannelRekey(community);
  const openDialog = useOpenPageDialog();
  const { isBusy, run, running } = useChannelAction();
  const [ask, question] = useQuestion();
  const [isNaming, setNaming] = useState(false);
  const rights = useAccessRights(channel);
  const { idHex: channelIdHex, name } = channel;

  const buttonOf = (failure: MessageDescriptor) => ({
    busy: running === failure,
    disabled: isBusy && running !== failure,
  });
  /** The first paragraph of the text is the title. */
  const agree = (text: string, rest: Omit<Question, 'title' | 'description'>) => {
    const [title = '', description = ''] = text.split('\n\n');
    return ask({ ...rest, title, description });
  };
  const privatise = async () => {
    const confirmLabel = formatMessage(ACTIONS.makePrivate);
    const text = formatMessage(ACTIONS.confirmPrivate, { channel: name });
    if (!(await agree(text, { confirmLabel, icon: <Lock /> }))) return;
    if (!(await run(ACTIONS.makePrivateFailed, () => makePrivate({ channelIdHex })))) return;
    toast({ title: formatMessage(ACTIONS.madePrivate) });
    onClose();
  };
  const publicise = async () => {
    const confirmLabel = formatMessage(ACTIONS.makePublic);
    const text = formatMessage(ACTIONS.confirmPublic, { name });
    if (!(await agree(text, { confirmLabel, icon: <Globe />, tone: 'destructive' }))) return;
    if (!(await run(ACTIONS.makePublicFailed, () => makePublic({ channelIdHex })))) return;
    toast({ title: formatMessage(ACTIONS.madePublic, { name }) });
    onClose();
  };
  const rotate = async () => {
    const text = formatMessage(control?.rankedRoster ? ACTIONS.confirmRotateRanked : ACTIONS.confirmRotate, { name });
    const confirmLabel = formatMessage(ACTIONS.rotate);
    if (!(await agree(text, { confirmLabel, icon: <KeyRound />, tone: 'destructive' }))) return;
    const isDone = await run(ACTIONS.rotateFailed, async () => {
      if (!control) throw new Error(formatMessage(ACCESS.notReady));
      const { ownerHex, roster } = control;
      const { keep = [], cut = [] } = Object.groupBy(members, (member) =>
        canViewChannel(roster, ownerHex, member, channelIdHex) ? 'keep' : 'cut',
      );
      await rekeyChannel({ channelIdHex, keepRecipients: keep, removedTargets: cut });
    });
    if (isDone) toast({ title: formatMessage(ACTIONS.rotated) });
  };
  return (
    <div ref={showWhole} className="grid grid-cols-1 gap-2 border-s-2 border-line ps-3 text-sm">
      <Readers channel={channel} />
      {isNaming && <NewRole channel={channel} onClose={() => setNaming(false)} />}
      <div className="flex flex-wrap gap-2">
        {channel.isPrivate && rights.permissions && (
          <Button
            size="small"
            icon={<Shield className="size-4" />}
            disabled={isBusy}
            onClick={() => openDialog({ kind: 'permissions', scope: { kind: 'channel', idHex: channelIdHex, name } })}
          >
            {formatMessage(PERMISSIONS)}
          </Button>
        )}
        {rights.makePrivate && (
          <Button size="small" {...buttonOf(ACTIONS.makePrivateFailed)} onClick={() => void privatise()}>
            {formatMessage(ACTIONS.makePrivate)}
          </Button>
        )}
        {rights.mintRole && !isNaming && (
          <Button
            size="small"
            icon={<Plus className="size-4" />}
            data-tip={formatMessage(ROLES.newRoleHint)}
            disabled={isBusy}
            onClick={() => setNaming(true)}
          >
            {formatMessage(ROLES.newRole)}
          </Button>
        )}
        {rights.rotate && (
          <Button
            size="small"
            data-tip={formatMessage(ACTIONS.rotateHint)}
            {...buttonOf(ACTIONS.rotateFailed)}
            onClick={() => void rotate()}
          >
            {formatMessage(ACTIONS.rotate)}
          </Button>
        )}
        {rights.makePublic && (
          <Button size="small" {...buttonOf(ACTIONS.makePublicFailed)} onClick={() => void publicise()}>
            {formatMessage(ACTIONS.makePublic)}
          </Button>
        )}
        <Button size="small" variant="ghost" disabled={isBusy} onClick={onClose}>
          {formatMessage(COMMON_MESSAGES.close)}
        </Button>
      </div>
      {question}
    </div>
  );
}

function Readers({ channel }: Pick<ChannelAccessPanelProps, 'channel'>) {
  const { formatList, formatMessage } = useAppIntl();
  const { control } = useCommunityPage();
  const { mintRole } = useAccessRights(channel);
  if (!channel.isPrivate) return <p>{formatMessage(ACCESS.public)}</p>;
  if (control?.rankedRoster) return <p>{formatMessage(ACCESS.rankedPrivate)}</p>;
  const roles = (control?.roster.roles ?? []).filter(
    ({ scope }) => scope.kind === 'channel' && scope.channelId === channel.idHex,
  );
  return (
    <>
      {roles.length > 0 ? (
        <p>
          {formatMessage(ACCESS.byRoles)} <b>{formatList(roles.map(({ name }) => name))}</b>
        </p>
      ) : (
        <p>
          {formatMessage(ACCESS.byNoRole)} {formatMessage(mintRole ? ACCESS.createBelow : ACCESS.createInRoles)}
        </p>
      )}
      <p className="text-muted-foreground">{formatMessage(ACCESS.grantHint)}</p>
    </>
  );
}

/** Creates a role that gives access to the channel. */
function NewRole({ channel: { idHex: channelIdHex }, onClose }: ChannelAccessPanelProps) {
  const { formatMessage } = useAppIntl();
  const { community } = useCommunityPage();
  const { mutateAsync: mint } = useCommunityChange(community, mintAccessRole);
  const { isBusy, run } = useChannelAction();
  const submit = async (name: string) => {
    if (!name || !(await run(ROLES.createFailed, () => mint({ channelIdHex, name })))) return;
    toast({ title: formatMessage(ROLES.created), description: formatMessage(ROLES.grantHint, { role: name }) });
    onClose();
  };
  return (
    <LineForm
      label={formatMessage(ROLES.label)}
      placeholder={formatMessage(ROLES.name)}
      maxLength={MAX_ROLE_NAME}
      isBusy={isBusy}
      onSubmit={(name) => void submit(name)}
      onCancel={onClose}
      button={(name) => (
        <Button type="submit" busy={isBusy} disabled={!name}>
          {formatMessage(ROLES.create)}
        </Button>
      )}
    />
  );
}
