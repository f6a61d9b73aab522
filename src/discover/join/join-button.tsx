import type { ComponentProps } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SignInButton } from '#src/shell/ui/inputs/sign-in-button.tsx';

const JOIN = { id: 'joinButton.join', defaultMessage: 'Join' };

/** For logged-out users. It only leads to the login. Afterwards, the page itself offers to join. */
export function JoinButton({ children, ...props }: ComponentProps<typeof SignInButton>) {
  const { formatMessage } = useAppIntl();
  return (
    <SignInButton variant="primary" {...props}>
      {children ?? formatMessage(JOIN)}
    </SignInButton>
  );
}
