'use no memo';

import { Compass } from 'lucide-react';
import { Link } from '#src/shell/routes/router.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buttonClass } from '../inputs/button.tsx';
import { usePageTitle } from '../panes/page-title.ts';

const MESSAGES = messageDescriptorMap({
  message: { id: 'notFound.message', defaultMessage: 'This page drifted off the map.' },
  backToBase: { id: 'notFound.backToBase', defaultMessage: 'Back to base' },
});

/** The page for unknown URLs. */
export function NotFound() {
  const { formatMessage } = useAppIntl();
  usePageTitle('404');
  return (
    <main className="grid min-h-dvh flex-1 place-content-center justify-items-center gap-3 p-6 text-center">
      <Compass aria-hidden className="size-6 text-muted-foreground" />
      <h1 className="text-xl font-semibold">404</h1>
      <p className="mb-2 text-muted-foreground">{formatMessage(MESSAGES.message)}</p>
      <Link to="/" className={buttonClass({ variant: 'primary' })}>
        {formatMessage(MESSAGES.backToBase)}
      </Link>
    </main>
  );
}
