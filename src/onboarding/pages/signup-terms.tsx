import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { TermsLink } from './terms-link.tsx';

const CONSENT = messageDescriptor({
  id: 'signupTerms.consent',
  defaultMessage:
    'By {action, select, login {logging in} continue {continuing} other {creating an account}}, you agree to the <link>Terms of Service</link>.',
});

export interface SignupTermsProps {
  /** What the button above it does. */
  readonly action?: 'signup' | 'login' | 'continue';
}

export const SignupTerms = ({ action = 'signup' }: SignupTermsProps) => (
  <p className="text-center text-xs text-balance text-muted-foreground">
    <AppMessage {...CONSENT} values={{ action, link: (parts) => <TermsLink>{parts}</TermsLink> }} />
  </p>
);
