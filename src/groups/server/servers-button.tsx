import { Server } from 'lucide-react';
import { useCachedGroupListServers } from '#src/accounts/lists/groups/group-list-copy.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath, parseRoutePath } from '#src/shell/routes/route-path.ts';
import { Link, useLocation } from '#src/shell/routes/router.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { ServerUnreadMark } from '../following/server-unread-mark.tsx';
import { ServerAvatar, useServerName } from './server-avatar.tsx';

const SERVERS = { id: 'quickSwitcher.scope.servers', defaultMessage: 'Servers' };

export interface ServersButtonProps {
  readonly className: string;
}

/** The menu of servers that the account has joined. Hidden if there are none. */
export function ServersButton({ className }: ServersButtonProps) {
  const { formatMessage } = useAppIntl();
  const servers = normalizeRelayList(useCachedGroupListServers(useCurrentUser().user?.pubkey));
  const route = parseRoutePath(useLocation().pathname);
  const open = route?.kind === 'nip29' ? route.relayUrl : undefined;
  if (servers.length === 0) return null;
  const label = formatMessage(SERVERS);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        aria-label={label}
        data-tip={label}
        aria-current={open ? 'page' : undefined}
        className={className}
      >
        <Server className="size-5" />
      </DropdownMenuTrigger>
      <DropdownMenuContent side="right" align="end" className="w-60">
        {servers.map((relayUrl) => (
          <ServerItem key={relayUrl} relayUrl={relayUrl} isOpen={relayUrl === open} />
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

interface ServerItemProps {
  readonly relayUrl: RelayUrl;
  readonly isOpen: boolean;
}

const ServerItem = ({ isOpen, relayUrl }: ServerItemProps) => (
  <DropdownMenuItem asChild>
    <Link to={buildRoutePath({ kind: 'nip29', relayUrl })} aria-current={isOpen ? 'page' : undefined}>
      <ServerAvatar relayUrl={relayUrl} className="size-6!" />
      <span className="min-w-0 flex-1 truncate">{useServerName(relayUrl)}</span>
      <ServerUnreadMark relayUrl={relayUrl} />
    </Link>
  </DropdownMenuItem>
);
