import { Bell, BellOff, CheckCheck, IdCard, Link, LogOut, Plus, RefreshCw } from 'lucide-react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ColumnMenu, ColumnMenuRow, useColumnMenu } from '#src/shell/ui/panes/column-menu.tsx';
import { ADD_SERVER } from './add-server-text.ts';
import { useServerActions } from './use-server-actions.ts';

const MESSAGES = messageDescriptorMap({
  markAllRead: { id: 'channelSidebar.markAllRead', defaultMessage: 'Mark all as read' },
  createChannel: { id: 'channelSidebar.createChannel', defaultMessage: 'Create channel' },
  serverIdentity: { id: 'channelSidebar.serverIdentity', defaultMessage: 'Server identity' },
  mute: { id: 'channelSidebar.muteServer', defaultMessage: 'Mute server' },
  unmute: { id: 'channelSidebar.unmuteServer', defaultMessage: 'Unmute server' },
  copyLink: { id: 'channelSidebar.copyServerLink', defaultMessage: 'Copy server link' },
  refresh: { id: 'channelSidebar.refreshChannels', defaultMessage: 'Refresh channels' },
  remove: { id: 'channelSidebar.removeServer', defaultMessage: 'Remove server' },
});

export interface ServerMenuProps {
  readonly relayUrl: RelayUrl;
  /** Undefined when nothing is unread. */
  readonly onMarkAllRead: (() => void) | undefined;
  readonly onCreateChannel: () => void;
  readonly onIdentity: () => void;
  readonly onRefresh: () => void;
  readonly onClose: () => void;
}

/** The actions for a server, below its name. */
export function ServerMenu(props: ServerMenuProps) {
  const { onClose, onCreateChannel, onIdentity, onMarkAllRead, onRefresh, relayUrl } = props;
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const { addServer, copyLink, isRemovable, removeServer, serverMuted, toggleMute } = useServerActions(relayUrl);
  const { closeAfter, menu } = useColumnMenu(onClose);
  return (
    <ColumnMenu menu={menu}>
      {addServer && (
        <ColumnMenuRow icon={Plus} text={formatMessage(ADD_SERVER)} onClick={closeAfter(() => void addServer())} />
      )}
      {user && !addServer && (
        <>
          {/* Always rendered, so that the other entries don't move under the pointer. */}
          <ColumnMenuRow
            icon={CheckCheck}
            text={formatMessage(MESSAGES.markAllRead)}
            disabled={!onMarkAllRead}
            onClick={closeAfter(() => onMarkAllRead?.())}
          />
          <ColumnMenuRow
            icon={Plus}
            text={formatMessage(MESSAGES.createChannel)}
            onClick={closeAfter(onCreateChannel)}
          />
          <ColumnMenuRow icon={IdCard} text={formatMessage(MESSAGES.serverIdentity)} onClick={closeAfter(onIdentity)} />
          <ColumnMenuRow
            icon={serverMuted ? Bell : BellOff}
            text={formatMessage(serverMuted ? MESSAGES.unmute : MESSAGES.mute)}
            onClick={closeAfter(toggleMute)}
          />
        </>
      )}
      <ColumnMenuRow icon={Link} text={formatMessage(MESSAGES.copyLink)} onClick={closeAfter(() => void copyLink())} />
      <ColumnMenuRow icon={RefreshCw} text={formatMessage(MESSAGES.refresh)} onClick={closeAfter(onRefresh)} />
      {isRemovable && (
        <>
          <hr className="menu-line border-0" />
          <ColumnMenuRow
            destructive
            icon={LogOut}
            text={formatMessage(MESSAGES.remove)}
            onClick={closeAfter(() => void removeServer())}
          />
        </>
      )}
    </ColumnMenu>
  );
}
