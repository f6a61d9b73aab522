import { CircleCheck } from 'lucide-react';
import { useEffect } from 'react';
import { sleep } from '#src/core/clock.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'remoteLoginSuccessPage.title', defaultMessage: 'Login approved' },
  returning: { id: 'remoteLoginSuccessPage.returning', defaultMessage: 'Taking you back to the app…' },
  closeTab: {
    id: 'remoteLoginSuccessPage.closeTab',
    defaultMessage: 'Your signer approved the connection. You can close this tab and return to the app.',
  },
  goHome: { id: 'remoteLoginSuccessPage.goHome', defaultMessage: 'Go home' },
});

const RETURN_AFTER_MS = 1_500;

/**
 * On phones, the signer opens this page after the user's approval. The screen that is waiting for it completes the
 * login.
 */
export function RemoteLoginSuccessPage() {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const isInApp = isNativePlatform();
  useEffect(() => {
    if (!isInApp) return undefined;
    const left = new AbortController();
    void sleep(RETURN_AFTER_MS, left.signal).then(() => left.signal.aborted || navigate('/', { replace: true }));
    return () => left.abort();
  }, [isInApp, navigate]);
  return (
    <main className="flex flex-1 bg-background p-6">
      <div className="m-auto grid max-w-96 justify-items-center gap-2 text-center">
        <CircleCheck className="mb-2 size-16 text-success" />
        <h1 className="text-xl font-semibold">{formatMessage(MESSAGES.title)}</h1>
        <p className="text-balance text-muted-foreground">
          {formatMessage(isInApp ? MESSAGES.returning : MESSAGES.closeTab)}
        </p>
        {!isInApp && (
          <Button className="mt-4" onClick={() => void navigate('/', { replace: true })}>
            {formatMessage(MESSAGES.goHome)}
          </Button>
        )}
      </div>
    </main>
  );
}
