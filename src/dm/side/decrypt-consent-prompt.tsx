import { KeyRound } from 'lucide-react';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { setDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { WizardShell, WizardStep } from '#src/shell/ui/panes/wizard-shell.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'loginSetup.decrypt.title', defaultMessage: 'decrypt your messages' },
  description: {
    id: 'loginSetup.decrypt.description',
    defaultMessage: 'Your messages are end-to-end encrypted. OSTREL needs your signer to unlock them.',
  },
  explainer: {
    id: 'loginSetup.decrypt.callsAndMessages',
    defaultMessage:
      "Allow it once and OSTREL decrypts quietly from here on, and rings when somebody calls you. Decline and calls won't ring here, and messages stay locked until you tap <strong>Decrypt</strong> on them.",
  },
  allow: { id: 'loginSetup.decrypt.allow', defaultMessage: 'Decrypt my messages' },
  notNow: { id: 'loginSetup.notNow', defaultMessage: 'Not now' },
});

/** Either answer is saved and passed to all waiting callers. */
export function DecryptConsentPrompt({ onDone }: { readonly onDone: () => void }) {
  const { formatMessage } = useAppIntl();
  const answer = (consent: Parameters<typeof setDecryptConsent>[0]) => () => {
    setDecryptConsent(consent);
    onDone();
  };
  return (
    <WizardShell index={0} total={0} stepKey="decrypt" zClassName="z-260">
      <WizardStep
        glyph={
          <span className="grid size-20 place-items-center bg-primary/10 text-primary cut-lg">
            <KeyRound aria-hidden className="size-9" />
          </span>
        }
        title={formatMessage(MESSAGES.title)}
        description={formatMessage(MESSAGES.description)}
      >
        <p className="cut frame p-3 text-sm text-muted-foreground">
          <AppMessage {...MESSAGES.explainer} values={{ strong: (parts) => <strong>{parts}</strong> }} />
        </p>
        <Button variant="primary" size="large" onClick={answer('allowed')}>
          {formatMessage(MESSAGES.allow)}
        </Button>
        <Button variant="ghost" size="large" onClick={answer('declined')}>
          {formatMessage(MESSAGES.notNow)}
        </Button>
      </WizardStep>
    </WizardShell>
  );
}
