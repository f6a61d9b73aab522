'use no memo';

import { APP_NAME } from '#src/core/config/build-config.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

const LOADING = { id: 'bootSplash.loading', defaultMessage: 'Loading' };

/** Continues the splash screen of index.html, with the same layout, while the code of a page loads. */
export function BootSplash() {
  const { formatMessage } = useAppIntl();
  return (
    <div
      role="status"
      aria-label={formatMessage(LOADING)}
      className="fixed inset-0 grid place-content-center justify-items-center bg-background"
    >
      <img src="/logo.svg" alt="" className="mb-4 size-16" />
      <p className="mb-6 indent-[0.3em] text-sm font-semibold tracking-[0.3em]">{APP_NAME}</p>
      <div className="h-0.5 w-12 bg-wash-2">
        <div className="h-full w-1/2 animate-pulse bg-primary" />
      </div>
    </div>
  );
}

/** Shown before the signed-out screen, which has its own logo. */
export function BlankSplash() {
  const { formatMessage } = useAppIntl();
  return <div role="status" aria-label={formatMessage(LOADING)} className="fixed inset-0 bg-background" />;
}
