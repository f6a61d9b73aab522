'use no memo';

import {
  IdCard,
  KeyRound,
  LogOut,
  MessageCircleHeart,
  QrCode,
  SlidersVertical,
  UserPen,
  UserPlus,
  Wallet,
} from 'lucide-react';
import { useContext, useEffect, useState, type RefObject } from 'react';
import { useEsploraApis } from '#src/accounts/lists/payments/esplora-apis.ts';
import { AccountAvatar, AccountName } from '#src/accounts/login/account-avatar.tsx';
import { AccountExitScreen } from '#src/accounts/login/account-exit-gate.tsx';
import type { LoggedInAccount } from '#src/accounts/login/use-logged-in-accounts.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsOverlayContext } from '#src/shell/routes/overlays.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SettingsNavContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { useServerProfileScope } from '#src/shell/ui/people/people-context.ts';
import { StatusDialog } from '../profile/own/status-part.ts';
import { useIsKeyUnsaved } from './if-key-unsaved.tsx';
import { useLeaving } from './use-leaving.tsx';

const MESSAGES = messageDescriptorMap({
  backUpKey: { id: 'accountSwitcher.backUpKey', defaultMessage: 'Back up your secret key' },
  editProfile: { id: 'accountSwitcher.editProfile', defaultMessage: 'Edit profile' },
  setUpProfile: { id: 'accountSwitcher.setUpProfile', defaultMessage: 'Set up your profile' },
  setStatus: { id: 'accountSwitcher.setStatus', defaultMessage: 'Set status' },
  shareProfile: { id: 'accountSwitcher.shareProfile', defaultMessage: 'Share your profile' },
  wallet: { id: 'accountSwitcher.wallet', defaultMessage: 'Wallet' },
  serverIdentity: { id: 'accountSwitcher.serverIdentity', defaultMessage: 'Server identity' },
  switchAccount: { id: 'accountSwitcher.switchAccount', defaultMessage: 'Switch account' },
  addAccount: { id: 'accountSwitcher.addAccount', defaultMessage: 'Add another account' },
  logOut: { id: 'accountSwitcher.logOut', defaultMessage: 'Log out' },
});

const OwnDialogs = {
  status: StatusDialog,
  share: lazyPart(
    'elsewhere',
    async () => (await import('../profile/own/profile-share-dialog.tsx')).ProfileShareDialog,
  ),
  wallet: lazyPart('elsewhere', async () => (await import('#src/wallet/bitcoin/wallet-dialog.tsx')).WalletDialog),
};
const KeyBackupDialog = lazyPart('elsewhere', async () => (await import('./key-backup-dialog.tsx')).KeyBackupDialog);
const ServerProfileDialog = lazyPart(
  'elsewhere',
  async () => (await import('../profile/own/server-profile-dialog.tsx')).ServerProfileDialog,
);

/** Marks entries that the user still has to take care of. */
const Dot = () => <span aria-hidden className="ms-auto size-2 rounded-full bg-ring" />;

export interface AccountMenuProps {
  /** The button that toggles the menu. The menu covers the same box. */
  readonly button: RefObject<HTMLElement | null>;
  readonly isOpen: boolean;
  readonly onOpenChange: (isOpen: boolean) => void;
  /** Whether the profile has a name. */
  readonly hasName: boolean;
  readonly otherUsers: readonly LoggedInAccount[];
  readonly onAddAccountClick: () => void;
  readonly 'aria-labelledby': string;
}

export function AccountMenu(props: AccountMenuProps) {
  const { button, isOpen, onOpenChange, hasName, otherUsers, onAddAccountClick } = props;
  const isKeyUnsaved = useIsKeyUnsaved();
  const { formatMessage } = useAppIntl();
  const settings = useContext(SettingsOverlayContext);
  const { open: openPane } = useContext(SettingsNavContext);
  const isInSettings = useLocation().pathname === '/settings' || settings.open;
  useEffect(() => AccountExitScreen.preload(), []);
  const server = useServerProfileScope();
  const hasExplorers = useEsploraApis().length > 0;
  const hasWallet = useSetting('zapsEnabled') && hasExplorers;
  const [opened, setOpened] = useState<keyof typeof OwnDialogs | 'server' | 'backup' | 'logout'>();
  const { dialog: leavingDialog, leave } = useLeaving(() => setOpened(undefined));
  if (leavingDialog) return leavingDialog;
  const OwnDialog = opened === 'status' || opened === 'share' || opened === 'wallet' ? OwnDialogs[opened] : undefined;
  const close = () => setOpened(undefined);
  const editProfile = () => {
    // If the settings page is already open at another pane, its address doesn't change, so the pane is also opened
    // directly.
    openPane('profile');
    settings.show('profile');
  };
  const dialog = { open: true, onOpenChange: close };
  return (
    <>
      {opened && (
        <AskedPart onFailure={() => setOpened(undefined)}>
          {OwnDialog && <OwnDialog {...dialog} />}
          {opened === 'backup' && <KeyBackupDialog onClose={close} />}
          {opened === 'logout' && <KeyBackupDialog onClose={close} onLogout={() => void leave()} />}
          {opened === 'server' && server && <ServerProfileDialog {...dialog} relayUrl={server} />}
        </AskedPart>
      )}
      {/* Not modal, so that the conversation next to it stays usable. */}
      <DropdownMenu modal={false} open={isOpen} onOpenChange={onOpenChange}>
        <DropdownMenuTrigger asChild>
          <span aria-hidden className="pointer-events-none absolute inset-0" />
        </DropdownMenuTrigger>
        <DropdownMenuContent
          side="top"
          align="start"
          className="w-(--radix-dropdown-menu-trigger-width) min-w-50"
          aria-labelledby={props['aria-labelledby']}
          onInteractOutside={(event) => button.current?.contains(event.target as Node) && event.preventDefault()}
          onCloseAutoFocus={(event) => {
            event.preventDefault();
            // If the user has moved on to another element, the focus stays there.
            if (document.activeElement === document.body) button.current?.focus({ preventScroll: true });
          }}
        >
          {isKeyUnsaved && (
            <DropdownMenuItem className="font-semibold" onSelect={() => setOpened('backup')}>
              <KeyRound />
              {formatMessage(MESSAGES.backUpKey)}
              <Dot />
            </DropdownMenuItem>
          )}
          <DropdownMenuItem className={hasName ? undefined : 'font-semibold'} onSelect={editProfile}>
            <UserPen />
            {formatMessage(hasName ? MESSAGES.editProfile : MESSAGES.setUpProfile)}
            {!hasName && <Dot />}
          </DropdownMenuItem>
          <DropdownMenuItem onSelect={() => setOpened('status')}>
            <MessageCircleHeart />
            {formatMessage(MESSAGES.setStatus)}
          </DropdownMenuItem>
          <DropdownMenuItem onSelect={() => setOpened('share')}>
            <QrCode />
            {formatMessage(MESSAGES.shareProfile)}
          </DropdownMenuItem>
          {hasWallet && (
            <DropdownMenuItem onSelect={() => setOpened('wallet')}>
              <Wallet />
              {formatMessage(MESSAGES.wallet)}
            </DropdownMenuItem>
          )}
          {server && (
            <DropdownMenuItem onSelect={() => setOpened('server')}>
              <IdCard />
              {formatMessage(MESSAGES.serverIdentity)}
            </DropdownMenuItem>
          )}
          {!isInSettings && (
            <DropdownMenuItem onSelect={() => settings.show()}>
              <SlidersVertical />
              {formatMessage(COMMON_MESSAGES.settings)}
            </DropdownMenuItem>
          )}
          {otherUsers.length > 0 && (
            <>
              <DropdownMenuSeparator />
              <DropdownMenuLabel>{formatMessage(MESSAGES.switchAccount)}</DropdownMenuLabel>
              {otherUsers.map((account) => (
                <DropdownMenuItem key={account.id} onSelect={() => void leave(account.id)}>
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
          <DropdownMenuItem destructive onSelect={() => (isKeyUnsaved ? setOpened('logout') : void leave())}>
            <LogOut />
            {formatMessage(MESSAGES.logOut)}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </>
  );
}
