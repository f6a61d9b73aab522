import { Bell, BellOff, Ellipsis, IdCard, Link, LogOut } from 'lucide-react';
import { useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { ADD_SERVER } from './add-server-text.ts';
import { ServerIdentityDialog } from './server-identity-dialog.tsx';
import { useServerActions } from './use-server-actions.ts';

const MESSAGES = messageDescriptorMap({
  serverActions: { id: 'serverPage.serverActions', defaultMessage: 'Server actions' },
  serverIdentity: { id: 'serverPage.serverIdentity', defaultMessage: 'Server identity' },
  mute: { id: 'serverPage.muteServer', defaultMessage: 'Mute server' },
  unmute: { id: 'serverPage.unmuteServer', defaultMessage: 'Unmute server' },
  remove: { id: 'serverPage.removeServer', defaultMessage: 'Remove server' },
});

/** The menu on a server's page. */
export function ServerActionsMenu({ relayUrl }: { readonly relayUrl: RelayUrl }) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const { addServer, copyLink, isRemovable, removeServer, serverMuted, toggleMute } = useServerActions(relayUrl);
  const [isIdentityOpen, setIdentityOpen] = useState(false);
  return (
    <>
      {addServer && (
        <Button variant="primary" onClick={() => void addServer()}>
          {formatMessage(ADD_SERVER)}
        </Button>
      )}
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton label={formatMessage(MESSAGES.serverActions)}>
            <Ellipsis />
          </IconButton>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" className="w-52">
          {user && !addServer && (
            <>
              <DropdownMenuItem onSelect={() => setIdentityOpen(true)}>
                <IdCard />
                {formatMessage(MESSAGES.serverIdentity)}
              </DropdownMenuItem>
              <DropdownMenuItem onSelect={toggleMute}>
                {serverMuted ? <Bell /> : <BellOff />}
                {formatMessage(serverMuted ? MESSAGES.unmute : MESSAGES.mute)}
              </DropdownMenuItem>
            </>
          )}
          <DropdownMenuItem onSelect={() => void copyLink()}>
            <Link />
            {formatMessage(COMMON_MESSAGES.copyLink)}
          </DropdownMenuItem>
          {isRemovable && (
            <>
              <DropdownMenuSeparator />
              <DropdownMenuItem destructive onSelect={() => void removeServer()}>
                <LogOut />
                {formatMessage(MESSAGES.remove)}
              </DropdownMenuItem>
            </>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
      <ServerIdentityDialog relayUrl={relayUrl} open={isIdentityOpen} onOpenChange={setIdentityOpen} />
    </>
  );
}
