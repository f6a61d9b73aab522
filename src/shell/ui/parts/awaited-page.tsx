'use no memo';

import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Spinner } from '../status/spinner.tsx';
import { useIsServerAway } from './use-is-server-away.ts';

const OFFLINE = messageDescriptor({
  id: 'awaitedPage.offline',
  defaultMessage: 'This needs a connection. It opens as soon as you are online again.',
});

/** A placeholder for a page whose code is still loading. */
export function AwaitedPage({ className = '' }: { readonly className?: string }) {
  const { formatMessage } = useAppIntl();
  if (!useIsServerAway()) return <Spinner className={`m-auto size-6 ${className}`} />;
  return (
    <p role="status" className={`m-auto max-w-80 px-3 py-6 text-center text-balance ${className}`}>
      {formatMessage(OFFLINE)}
    </p>
  );
}
