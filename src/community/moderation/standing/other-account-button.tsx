import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SignInButton } from '#src/shell/ui/inputs/sign-in-button.tsx';

const OTHER_ACCOUNT = { id: 'apply.otherAccount', defaultMessage: 'Sign in with another account' };

/** The way on for who has come in with the wrong account. */
export function OtherAccountButton() {
  const { formatMessage } = useAppIntl();
  return (
    <SignInButton variant="ghost" size="small">
      {formatMessage(OTHER_ACCOUNT)}
    </SignInButton>
  );
}
