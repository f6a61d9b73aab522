import { CircleAlert, CircleCheck, Trash2 } from 'lucide-react';
import { Suspense, useState, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { getLogins, subscribeLogins } from '#src/accounts/login/logins.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { lazyPart, wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { MountWhenOpened } from '#src/shell/ui/overlays/mount-when-opened.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { LoginArea } from '../account-menu/login-area.tsx';
import { KeyBackupSettings } from './key-backup-settings.tsx';
import { SyncSettings } from '../sync/sync-settings.tsx';

const AccountStandingDialog = lazyPart(
  'elsewhere',
  async () => (await import('./account-standing-dialog.tsx')).AccountStandingDialog,
);
const RequestToVanishDialog = lazyPart(
  'elsewhere',
  async () => (await import('./request-to-vanish-dialog.tsx')).RequestToVanishDialog,
);

const MESSAGES = messageDescriptorMap({
  accounts: { id: 'accountSettings.accounts', defaultMessage: 'Accounts' },
  accountsFooter: {
    id: 'accountSettings.accountsFooter',
    defaultMessage: 'Switch accounts, add another, or log out.',
  },
  accountsFooterLoggedOut: {
    id: 'accountSettings.accountsFooterLoggedOut',
    defaultMessage: 'Log in to sync your settings and join communities.',
  },
  keys: { id: 'accountSettings.keys', defaultMessage: 'Keys' },
  deleteAccount: { id: 'accountSettings.deleteAccount', defaultMessage: 'Delete account' },
  deleteFooter: {
    id: 'accountSettings.deleteFooter',
    defaultMessage: 'Permanently remove your identity and request data deletion from relays.',
  },
  standing: { id: 'accountSettings.accountStanding', defaultMessage: 'Account standing' },
});

export function AccountSettings() {
  const { formatMessage } = useAppIntl();
  const isSignedIn = useCurrentUser().user !== undefined;
  const [login] = useSyncExternalStore(subscribeLogins, getLogins);
  return (
    <>
      <SettingsSection
        id="account"
        title={formatMessage(MESSAGES.accounts)}
        footer={formatMessage(isSignedIn ? MESSAGES.accountsFooter : MESSAGES.accountsFooterLoggedOut)}
      >
        <SettingsRow className="px-2!">
          <LoginArea className="min-w-0 flex-1" />
        </SettingsRow>
      </SettingsSection>
      {isSignedIn && (
        <>
          {login?.type === 'nsec' && (
            <SettingsSection id="keys" title={formatMessage(MESSAGES.keys)}>
              <KeyBackupSettings login={login} />
            </SettingsSection>
          )}
          <SyncSettings />
          <StandingSection />
          <DangerSection />
        </>
      )}
    </>
  );
}

function StandingSection() {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const hasSeen = useSetting('accountStandingSeen');
  const [isOpen, setIsOpen] = useState(false);
  const show = () => {
    setIsOpen(true);
    if (!hasSeen) updateConfig((current) => ({ ...current, accountStandingSeen: true }));
  };
  return (
    <SettingsSection id="standing">
      <div {...wayTo(AccountStandingDialog)}>
        <SettingsRow
          chevron
          icon={hasSeen ? <CircleCheck /> : <CircleAlert />}
          tone={hasSeen ? 'success' : 'warning'}
          label={formatMessage(MESSAGES.standing)}
          onClick={show}
        />
        <MountWhenOpened open={isOpen}>
          <Suspense>
            <AccountStandingDialog open={isOpen} onOpenChange={setIsOpen} />
          </Suspense>
        </MountWhenOpened>
      </div>
    </SettingsSection>
  );
}

function DangerSection() {
  const { formatMessage } = useAppIntl();
  const [isAsking, setIsAsking] = useState(false);
  return (
    <SettingsSection id="danger" footer={formatMessage(MESSAGES.deleteFooter)}>
      <div {...wayTo(RequestToVanishDialog)}>
        <SettingsRow
          destructive
          icon={<Trash2 />}
          tone="destructive"
          label={formatMessage(MESSAGES.deleteAccount)}
          onClick={() => setIsAsking(true)}
        />
        {isAsking && (
          <Suspense>
            <RequestToVanishDialog onClose={() => setIsAsking(false)} />
          </Suspense>
        )}
      </div>
    </SettingsSection>
  );
}
