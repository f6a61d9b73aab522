'use no memo';

import { Construction } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { Link } from '#src/shell/routes/router.tsx';
import { AccountArea } from '#src/shell/ui/panes/account-area.tsx';
import { buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { RailSlot } from '#src/shell/ui/panes/rail-slot.tsx';

const MESSAGES = messageDescriptorMap({
  message: { id: 'comingPage.message', defaultMessage: 'This part of the program is not built yet.' },
  home: { id: 'comingPage.home', defaultMessage: 'Go to the start' },
});

interface ComingPageProps {
  /** Leaves a page that has no address of its own. */
  readonly onExit?: () => void;
}

/** Stands in for every page that the program will have. */
export function ComingPage({ onExit }: ComingPageProps) {
  const swipes = useSwipeRailLayout();
  return (
    <>
      {swipes && <RailSlot />}
      <main className="flex min-h-dvh min-w-0 flex-1 flex-col bg-background">
        <ComingPane onExit={onExit} isPage />
        <AccountArea className="w-54 max-w-full p-2" />
      </main>
    </>
  );
}

/** The same within a page. */
export function ComingPane({ onExit, isPage = false }: ComingPageProps & { readonly isPage?: boolean }) {
  const { formatMessage } = useAppIntl();
  const home = (
    <Link to="/" className={buttonClass()} onClick={onExit}>
      {formatMessage(MESSAGES.home)}
    </Link>
  );
  return (
    <EmptyState icon={<Construction />} action={home} isPage={isPage}>
      {formatMessage(MESSAGES.message)}
    </EmptyState>
  );
}
