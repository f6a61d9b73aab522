import { AccountAvatar, AccountName } from '#src/accounts/login/account-avatar.tsx';
import { AccountExitScreen } from '#src/accounts/login/account-exit-gate.tsx';
import { switchToLogin } from '#src/accounts/login/switch-account.ts';
import { useLoggedInAccounts } from '#src/accounts/login/use-logged-in-accounts.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SignInButton } from '#src/shell/ui/inputs/sign-in-button.tsx';
import { wayTo } from '#src/shell/ui/parts/lazy-part.tsx';

const MESSAGES = messageDescriptorMap({
  switch: { id: 'accountSwitcher.switchAccount', defaultMessage: 'Switch account' },
  signIn: { id: 'apply.otherAccount', defaultMessage: 'Sign in with another account' },
});

/** Buttons to continue with another account, either a stored one or a new login. */
export function OtherAccounts() {
  const { formatMessage } = useAppIntl();
  const { currentUser, otherUsers } = useLoggedInAccounts();
  const others = otherUsers.filter(({ pubkey }) => pubkey !== currentUser?.pubkey);
  return (
    <>
      {others.length > 0 && (
        <div role="group" aria-label={formatMessage(MESSAGES.switch)} className="mb-1 grid w-full grid-cols-1 gap-1.5">
          <p aria-hidden className="text-sm text-muted-foreground">
            {formatMessage(MESSAGES.switch)}
          </p>
          {others.map((account) => (
            <Button
              key={account.id}
              icon={<AccountAvatar account={account} className="size-6" />}
              onClick={() => void switchToLogin(account.id)}
              {...wayTo(AccountExitScreen)}
            >
              <span className="min-w-0 truncate">
                <AccountName account={account} />
              </span>
            </Button>
          ))}
        </div>
      )}
      <SignInButton variant="ghost" size="small">
        {formatMessage(MESSAGES.signIn)}
      </SignInButton>
    </>
  );
}
