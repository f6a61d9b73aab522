import { Puzzle } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Alert } from '#src/shell/ui/status/alert.tsx';
import { Button, type ButtonVariant } from '#src/shell/ui/inputs/button.tsx';
import { useLoginActions } from './use-login-actions.ts';
import { useRunSignal } from './use-run-signal.ts';

const MESSAGES = messageDescriptorMap({
  logIn: { id: 'loginScreen.logInWithExtension', defaultMessage: 'Log in with Extension' },
  loggingIn: { id: 'loginScreen.loggingInDots', defaultMessage: 'Logging in...' },
  missing: {
    id: 'loginScreen.extensionMissing',
    defaultMessage: 'Nostr extension not found. Please install a NIP-07 extension.',
  },
  failed: { id: 'loginScreen.extensionFailed', defaultMessage: 'Extension login failed' },
});

/** Browser extensions add this object to the page (NIP-07). */
export const hasExtension = (): boolean => Boolean((globalThis as { nostr?: unknown }).nostr);

/** Runs one login at a time, and closes the screen afterwards. Rejects if the login does. */
export type Attempt = (logIn: () => Promise<void>) => Promise<void>;

export interface ExtensionLoginProps {
  readonly busy: boolean;
  /** Another login is running. */
  readonly disabled: boolean;
  readonly variant: ButtonVariant;
  readonly attempt: Attempt;
}

export function ExtensionLogin({ busy, disabled, variant, attempt }: ExtensionLoginProps) {
  const { formatMessage } = useAppIntl();
  const { extension } = useLoginActions();
  const run = useRunSignal();
  const [error, setError] = useState('');
  const logIn = async () => {
    const signal = run.start();
    setError('');
    try {
      if (!hasExtension()) throw new Error(formatMessage(MESSAGES.missing));
      await attempt(() => extension(signal));
    } catch (failure) {
      if (signal.aborted) return;
      console.error('Extension login failed:', failure);
      setError((failure instanceof Error && failure.message) || formatMessage(MESSAGES.failed));
    }
  };
  return (
    <>
      {error && <Alert variant="destructive">{error}</Alert>}
      <Button
        size="large"
        variant={variant}
        icon={<Puzzle />}
        busy={busy}
        disabled={disabled}
        onClick={() => void logIn()}
      >
        {formatMessage(busy ? MESSAGES.loggingIn : MESSAGES.logIn)}
      </Button>
    </>
  );
}
