import { ChevronDown, LogOut, UserPlus } from 'lucide-react';
import { useRef, useState } from 'react';
import { switchToLogin } from '#src/accounts/login/switch-account.ts';
import { useLoggedInAccounts, type LoggedInAccount } from '#src/accounts/login/use-logged-in-accounts.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#src/shell/ui/dropdown-menu.tsx';
import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { getAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { profileDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Skeleton } from '#src/shell/ui/skeleton.tsx';
import { logOut } from '../logout/log-out.ts';

const MESSAGES = messageDescriptorMap({
  setYourName: { id: 'accountSwitcher.setYourName', defaultMessage: 'Set your name' },
  switchAccount: { id: 'accountSwitcher.switchAccount', defaultMessage: 'Switch account' },
  addAccount: { id: 'accountSwitcher.addAccount', defaultMessage: 'Add another account' },
  logOut: { id: 'accountSwitcher.logOut', defaultMessage: 'Log out' },
});

export interface AccountSwitcherProps {
  readonly onAddAccountClick: () => void;
}

/** Who is signed in, with the menu of everything that concerns the account as a whole. */
export function AccountSwitcher({ onAddAccountClick }: AccountSwitcherProps) {
  const { formatMessage } = useAppIntl();
  const { currentUser, otherUsers, isLoading } = useLoggedInAccounts();
  const [isOpen, setIsOpen] = useState(false);
  /** Whether a finger came down on the button with the menu open; nothing for other pointers. */
  const touchedOpen = useRef<boolean>(undefined);
  if (!currentUser) return null;
  const { pubkey, metadata } = currentUser;
  const hasName = Boolean(metadata?.name || metadata?.display_name);
  const name = hasName ? profileDisplayName(metadata, pubkey) : formatMessage(MESSAGES.setYourName);
  return (
    // Not modal: the conversation beside it goes on.
    <DropdownMenu modal={false} open={isOpen} onOpenChange={setIsOpen}>
      <DropdownMenuTrigger
        // A finger that only scrolls the column touches it too, so it opens when a tap has ended and not before.
        onPointerDown={(event) => {
          touchedOpen.current = event.pointerType === 'mouse' ? undefined : isOpen;
          if (event.pointerType !== 'mouse') event.preventDefault();
        }}
        // By now the open menu has closed itself, as for every press beside it.
        onClick={() => touchedOpen.current !== undefined && setIsOpen(!touchedOpen.current)}
        // The text is gone while the column is folded.
        aria-label={name}
        className="cut flex h-10 w-full items-center gap-2 px-1 font-medium hover:bg-wash aria-expanded:bg-wash-2 touch:h-11"
      >
        <span className="relative flex">
          <AccountAvatar account={currentUser} className="size-7" />
          {!hasName && !isLoading && (
            <span className="absolute -end-0.5 -top-0.5 size-2 rounded-full bg-primary ring-2 ring-chrome" />
          )}
        </span>
        <span className="column-wide min-w-0 flex-1 truncate text-start">
          {hasName ? (
            <AccountName account={currentUser} />
          ) : isLoading ? (
            <Skeleton className="h-4 w-24" />
          ) : (
            <em className="text-muted-foreground">{name}</em>
          )}
        </span>
        <ChevronDown className="column-wide size-3.5 stroke-2 text-muted-foreground" />
      </DropdownMenuTrigger>
      <DropdownMenuContent side="top" align="start" className="w-54">
        {otherUsers.length > 0 && (
          <>
            <DropdownMenuLabel>{formatMessage(MESSAGES.switchAccount)}</DropdownMenuLabel>
            {otherUsers.map((account) => (
              <DropdownMenuItem key={account.id} onSelect={() => void switchToLogin(account.id)}>
                <AccountAvatar account={account} className="size-6" />
                <span className="truncate">
                  <AccountName account={account} />
                </span>
              </DropdownMenuItem>
            ))}
          </>
        )}
        <DropdownMenuItem onSelect={onAddAccountClick}>
          <UserPlus />
          {formatMessage(MESSAGES.addAccount)}
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem destructive onSelect={() => void logOut()}>
          <LogOut />
          {formatMessage(MESSAGES.logOut)}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

interface AccountProps {
  readonly account: LoggedInAccount;
}

/** What the account calls itself, whatever it is called in the community around the menu. */
const AccountName = ({ account: { pubkey, metadata, event } }: AccountProps) => (
  <UserName pubkey={pubkey} name={profileDisplayName(metadata, pubkey)} tags={event?.tags} />
);

function AccountAvatar({ account, className }: AccountProps & { readonly className: string }) {
  const { pubkey, metadata, imeta } = account;
  return (
    <Avatar shape={getAvatarShape(metadata)} className={className}>
      <AvatarImage src={metadata?.picture} imeta={imeta?.picture} />
      <AvatarFallback>
        <AvatarInitial name={profileDisplayName(metadata, pubkey)} pubkey={pubkey} />
      </AvatarFallback>
    </Avatar>
  );
}
