import { useEffect, useState } from 'react';
import { AndroidSigner, type InstalledSignerApp } from '#src/accounts/signers/android-signer.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Alert } from '#src/shell/ui/status/alert.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { useLoginActions } from './use-login-actions.ts';
import { useRunSignal } from './use-run-signal.ts';

const MESSAGES = messageDescriptorMap({
  logInWith: { id: 'androidSignerOptions.logInWith', defaultMessage: 'Log in with {name}' },
  connecting: { id: 'androidSignerOptions.connecting', defaultMessage: 'Connecting…' },
  useApp: { id: 'androidSignerOptions.useApp', defaultMessage: 'Use the {name} app on your device.' },
});

/** The signer apps that are installed on this Android phone. Renders nothing on other systems. */
export function AndroidSignerOptions({ onLogin }: { readonly onLogin: () => void }) {
  const { formatMessage } = useAppIntl();
  const { androidSigner } = useLoginActions();
  const [apps, setApps] = useState<readonly InstalledSignerApp[]>([]);
  const [connecting, setConnecting] = useState<string>();
  const run = useRunSignal();
  const [error, setError] = useState('');
  useEffect(() => {
    if (!isAndroid()) return;
    AndroidSigner.getSignerApps().then(setApps, (failure: unknown) =>
      console.warn('Failed to enumerate Android signer apps:', failure),
    );
  }, []);

  const logIn = async (packageName: string) => {
    setError('');
    setConnecting(packageName);
    try {
      await androidSigner(packageName, run.start());
      onLogin();
    } catch (failure) {
      setError(reasonOf(failure));
    }
    setConnecting(undefined);
  };
  return (
    <>
      {error && <Alert variant="destructive">{error}</Alert>}
      {apps.map(({ packageName, name, iconUrl }) => (
        <div key={packageName}>
          <Button
            size="large"
            className="w-full"
            icon={iconUrl ? <img src={iconUrl} alt="" className="size-5" /> : <span className="size-5" />}
            busy={connecting === packageName}
            disabled={connecting !== undefined && connecting !== packageName}
            onClick={() => void logIn(packageName)}
          >
            {connecting === packageName
              ? formatMessage(MESSAGES.connecting)
              : formatMessage(MESSAGES.logInWith, { name })}
          </Button>
          <p className="mt-1.5 text-center text-xs text-muted-foreground">{formatMessage(MESSAGES.useApp, { name })}</p>
        </div>
      ))}
    </>
  );
}
