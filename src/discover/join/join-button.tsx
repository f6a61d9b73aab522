import type { ComponentProps } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SignInButton } from '#src/shell/ui/inputs/sign-in-button.tsx';

const JOIN = { id: 'joinButton.join', defaultMessage: 'Join' };

/** For who isn't signed in. It joins nothing: once somebody is signed in, the page offers that itself. */
export function JoinButton({ children, ...props }: ComponentProps<typeof SignInButton>) {
  const { formatMessage } = useAppIntl();
  return (
    <SignInButton variant="primary" {...props}>
      {children ?? formatMessage(JOIN)}
    </SignInButton>
  );
}
