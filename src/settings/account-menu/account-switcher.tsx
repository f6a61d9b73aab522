'use no memo';

import { ChevronDown } from 'lucide-react';
import { useContext, useId, useRef, useState } from 'react';
import { AccountAvatar, AccountName } from '#src/accounts/login/account-avatar.tsx';
import { useLoggedInAccounts } from '#src/accounts/login/use-logged-in-accounts.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { OnlyIconsContext } from '#src/shell/ui/panes/only-icons-context.ts';
import { profileDisplayName } from '#src/shell/ui/people/display-name.ts';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';

const AccountMenu = lazyPart('page', async () => (await import('./account-menu.tsx')).AccountMenu);

const IfKeyUnsaved = lazyPart('page', async () => (await import('./if-key-unsaved.tsx')).IfKeyUnsaved);

const SET_YOUR_NAME = { id: 'accountSwitcher.setYourName', defaultMessage: 'Set your name' };

export interface AccountSwitcherProps {
  readonly onAddAccountClick: () => void;
}

/** The signed-in account, with the menu for everything that concerns it as a whole. */
export function AccountSwitcher({ onAddAccountClick }: AccountSwitcherProps) {
  const { formatMessage } = useAppIntl();
  const { currentUser, otherUsers, isLoading } = useLoggedInAccounts();
  const isIcon = useContext(OnlyIconsContext);
  const buttonId = useId();
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const [isReached, setIsReached] = useState(false);
  // The menu is loaded when the pointer or focus comes near, so that it is ready when the button is pressed.
  const reach = () => setIsReached(true);
  const giveUp = () => {
    setIsReached(false);
    setIsOpen(false);
  };
  if (!currentUser) return null;
  const { pubkey, metadata } = currentUser;
  const hasName = Boolean(metadata?.name || metadata?.display_name);
  const name = hasName ? profileDisplayName(metadata, pubkey) : formatMessage(SET_YOUR_NAME);
  const dot = <span className="absolute -end-0.5 -top-0.5 size-2 rounded-full bg-primary ring-2 ring-chrome" />;
  return (
    <div className="relative">
      <button
        ref={button}
        id={buttonId}
        type="button"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        data-tip={isIcon ? name : undefined}
        onPointerEnter={reach}
        onFocus={reach}
        onClick={() => setIsOpen(!isOpen)}
        onKeyDown={(event) => {
          if (event.key !== 'ArrowDown') return;
          event.preventDefault();
          setIsOpen(true);
        }}
        className="cut flex h-10 w-full items-center gap-2 px-1 font-medium hover:bg-wash aria-expanded:bg-wash-2 touch:h-11"
      >
        <span className="relative flex">
          <AccountAvatar account={currentUser} className="size-7" />
          {!hasName && !isLoading ? (
            dot
          ) : (
            <LaterPart>
              <IfKeyUnsaved>{dot}</IfKeyUnsaved>
            </LaterPart>
          )}
        </span>
        <span className={isIcon ? 'sr-only' : 'min-w-0 flex-1 truncate text-start'}>
          {hasName ? (
            <AccountName account={currentUser} />
          ) : isLoading ? (
            <>
              <span className="sr-only">{name}</span>
              <Skeleton className="h-4 w-24" />
            </>
          ) : (
            <em className="text-muted-foreground">{name}</em>
          )}
        </span>
        <ChevronDown className="column-wide size-3.5 stroke-2 text-muted-foreground" />
      </button>
      {(isReached || isOpen) && (
        <AskedPart isAsked={isOpen} onFailure={giveUp}>
          <AccountMenu
            aria-labelledby={buttonId}
            button={button}
            isOpen={isOpen}
            onOpenChange={setIsOpen}
            hasName={hasName}
            otherUsers={otherUsers}
            onAddAccountClick={onAddAccountClick}
          />
        </AskedPart>
      )}
    </div>
  );
}
