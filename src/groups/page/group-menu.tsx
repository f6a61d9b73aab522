import { useMutation } from '@tanstack/react-query';
import { Bell, BellOff, IdCard, LogOut, Server, Settings, Trash2, UserRoundPlus } from 'lucide-react';
import { useState } from 'react';
import { useUserGroupListMutation } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { ChatHeaderMenuItems } from '#src/chat/timeline/panels/header/chat-header-menu-items.tsx';
import { MemberSheet } from '#src/chat/timeline/panels/members/member-sheet.tsx';
import { useMembersVisible } from '#src/chat/timeline/panels/members/use-members-visible.ts';
import { ChatHeaderMenuTrigger, useMenuFocus } from '#src/chat/timeline/room/chat-header-menu.tsx';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { useLeaveNip29Group } from '../data/use-group-membership.ts';
import { useGroupModeration } from '../data/use-group-moderation.ts';
import { GroupSettingsDialog } from '../server/group-settings-dialog.tsx';
import { InvitePeopleDialog } from '../server/invite-people-dialog.tsx';
import { GroupMembers } from './group-members.tsx';
import { ServerIdentityDialog } from '../server/server-identity-dialog.tsx';
import type { GroupPageState } from './use-group-page.ts';
import type { HeaderControl } from './types.ts';

const MESSAGES = messageDescriptorMap({
  muteChannel: { id: 'groupPage.muteChannel', defaultMessage: 'Mute channel' },
  unmuteChannel: { id: 'groupPage.unmuteChannel', defaultMessage: 'Unmute channel' },
  muteServer: { id: 'groupPage.muteServer', defaultMessage: 'Mute server' },
  unmuteServer: { id: 'groupPage.unmuteServer', defaultMessage: 'Unmute server' },
  identity: { id: 'groupPage.serverIdentity', defaultMessage: 'Server identity' },
  invite: { id: 'groupPage.invitePeople', defaultMessage: 'Invite people' },
  settings: { id: 'groupPage.channelSettings', defaultMessage: 'Channel settings' },
  remove: { id: 'groupPage.deleteChannel', defaultMessage: 'Delete channel' },
  leave: { id: 'groupPage.leaveChannel', defaultMessage: 'Leave channel' },
});
const DEPARTURE = messageDescriptorMap({
  left: { id: 'groupPage.left', defaultMessage: 'Left channel' },
  leaveFailed: { id: 'groupPage.leaveFailed', defaultMessage: 'Leave failed' },
  confirm: {
    id: 'groupPage.deleteConfirm',
    defaultMessage: 'Delete "{name}"? This removes the channel for everyone and cannot be undone.',
  },
  deleted: { id: 'groupPage.deleted', defaultMessage: 'Channel deleted' },
  deleteFailed: { id: 'groupPage.deleteFailed', defaultMessage: 'Delete failed' },
});

type Overlay = 'members' | 'identity' | 'invite' | 'settings' | 'delete';

export interface GroupMenuProps {
  readonly page: GroupPageState;
  /** The controls that don't fit into the header. */
  readonly controls: readonly HeaderControl[];
  readonly onSearch: () => void;
}

/** The menu with all actions for a group, opened by the last button of its header. */
export function GroupMenu({ controls, onSearch, page }: GroupMenuProps) {
  const { group, groupId, isAdmin, isMember, me, relayUrl } = page;
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const membersVisible = useMembersVisible();
  const { isChannelMuted, isCommunityMuted, toggleChannelMute, toggleCommunityMute } = useMutes();
  const { afterClose, onCloseAutoFocus } = useMenuFocus();
  const [overlay, setOverlay] = useState<Overlay>();
  const dialog = (kind: Overlay) => ({
    open: overlay === kind,
    onOpenChange: (isOpen: boolean) => setOverlay(isOpen ? kind : undefined),
  });
  const { isLeaving, isRemoving, leave, remove } = useDeparture(page);
  const isServerMuted = isCommunityMuted(relayUrl);
  const isMuted = isChannelMuted(relayUrl, groupId);
  return (
    <>
      <DropdownMenu>
        <ChatHeaderMenuTrigger />
        <DropdownMenuContent align="end" className="w-56" onCloseAutoFocus={onCloseAutoFocus}>
          <ChatHeaderMenuItems
            onSearch={afterClose(onSearch)}
            membersVisible={membersVisible}
            onToggleMembers={() => updateConfig((config) => ({ ...config, memberListVisible: !membersVisible }))}
            onMembers={() => setOverlay('members')}
          />
          {controls.map(({ icon: Icon, isOpen, name, onToggle }) => (
            <DropdownMenuItem key={name} onSelect={onToggle} className={isOpen ? 'bg-wash-2' : undefined}>
              <Icon />
              {name}
            </DropdownMenuItem>
          ))}
          {controls.length > 0 && me && <DropdownMenuSeparator />}
          {me && (
            <>
              <DropdownMenuItem disabled={isServerMuted} onSelect={() => toggleChannelMute(relayUrl, groupId)}>
                {isMuted ? <Bell /> : <BellOff />}
                {formatMessage(isMuted ? MESSAGES.unmuteChannel : MESSAGES.muteChannel)}
              </DropdownMenuItem>
              <DropdownMenuItem onSelect={() => toggleCommunityMute(relayUrl)}>
                <Server />
                {formatMessage(isServerMuted ? MESSAGES.unmuteServer : MESSAGES.muteServer)}
              </DropdownMenuItem>
              <DropdownMenuItem onSelect={() => setOverlay('identity')}>
                <IdCard />
                {formatMessage(MESSAGES.identity)}
              </DropdownMenuItem>
            </>
          )}
          {isAdmin && (
            <>
              <DropdownMenuItem disabled={!group} onSelect={() => setOverlay('invite')}>
                <UserRoundPlus />
                {formatMessage(MESSAGES.invite)}
              </DropdownMenuItem>
              <DropdownMenuItem disabled={!group} onSelect={() => setOverlay('settings')}>
                <Settings />
                {formatMessage(MESSAGES.settings)}
              </DropdownMenuItem>
              <DropdownMenuSeparator />
              <DropdownMenuItem destructive disabled={isRemoving} onSelect={() => setOverlay('delete')}>
                <Trash2 />
                {formatMessage(MESSAGES.remove)}
              </DropdownMenuItem>
            </>
          )}
          {me && isMember && (
            <>
              <DropdownMenuSeparator />
              <DropdownMenuItem destructive disabled={isLeaving} onSelect={leave}>
                <LogOut />
                {formatMessage(MESSAGES.leave)}
              </DropdownMenuItem>
            </>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
      {overlay === 'members' && (
        <MemberSheet onClose={() => setOverlay(undefined)}>
          <GroupMembers page={page} onClose={() => setOverlay(undefined)} />
        </MemberSheet>
      )}
      <ServerIdentityDialog relayUrl={relayUrl} {...dialog('identity')} />
      {group && <InvitePeopleDialog {...{ group, relayUrl }} {...dialog('invite')} />}
      {group && <GroupSettingsDialog {...{ group, relayUrl }} {...dialog('settings')} />}
      {overlay === 'delete' && (
        <ConfirmDialog
          icon={<Trash2 />}
          tone="destructive"
          title={formatMessage(MESSAGES.remove)}
          description={formatMessage(DEPARTURE.confirm, { name: group?.name ?? groupId })}
          confirmLabel={formatMessage(MESSAGES.remove)}
          onCancel={() => setOverlay(undefined)}
          onConfirm={() => {
            setOverlay(undefined);
            remove();
          }}
        />
      )}
    </>
  );
}

/** Leaving a group, and deleting it for everyone. */
function useDeparture({ groupId, isPerhapsWaiting, relayUrl }: GroupPageState) {
  const { formatMessage } = useAppIntl();
  const leaveGroup = useLeaveNip29Group(relayUrl, groupId);
  const { deleteGroup } = useGroupModeration(relayUrl, groupId);
  const { mutate: changeList } = useUserGroupListMutation();
  const end = (done: keyof typeof DEPARTURE) => {
    changeList({ type: 'remove-group', ref: { id: groupId, relay: relayUrl } });
    toast({ title: formatMessage(DEPARTURE[done]) });
  };
  const leaving = useMutation({
    networkMode: 'always',
    mutationFn: () =>
      leaveGroup().catch((error: unknown) => {
        // Relays reject this for users who were never admitted.
        if (!isPerhapsWaiting) throw error;
      }),
    onSuccess: () => end('left'),
    onError: (error) => toastFailure(formatMessage(DEPARTURE.leaveFailed), error),
  });
  const removing = useMutation({
    networkMode: 'always',
    mutationFn: () => deleteGroup(),
    onSuccess: () => end('deleted'),
    onError: (error) => toastFailure(formatMessage(DEPARTURE.deleteFailed), error),
  });
  return {
    leave: () => leaving.mutate(),
    isLeaving: leaving.isPending,
    remove: () => removing.mutate(),
    isRemoving: removing.isPending,
  };
}
