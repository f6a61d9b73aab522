import { CircleAlert, CircleCheck } from 'lucide-react';
import { Suspense, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { lazyPart, wayTo } from '#src/shell/ui/lazy-part.tsx';
import { MountWhenOpened } from '#src/shell/ui/mount-when-opened.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { LoginArea } from '../account-menu/login-area.tsx';

const AccountStandingDialog = lazyPart(
  'elsewhere',
  async () => (await import('./account-standing-dialog.tsx')).AccountStandingDialog,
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
  standing: { id: 'accountSettings.accountStanding', defaultMessage: 'Account standing' },
});

export function AccountSettings() {
  const { formatMessage } = useAppIntl();
  const isSignedIn = useCurrentUser().user !== undefined;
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
      {isSignedIn && <StandingSection />}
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
