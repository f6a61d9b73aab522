import { Construction } from 'lucide-react';
import { Link } from 'react-router';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { AccountArea } from '#src/shell/ui/account-area.tsx';
import { buttonClass } from '#src/shell/ui/button.tsx';
import { EmptyState } from '#src/shell/ui/empty-state.tsx';

const MESSAGES = messageDescriptorMap({
  message: { id: 'comingPage.message', defaultMessage: 'This part of the program is not built yet.' },
  home: { id: 'comingPage.home', defaultMessage: 'Go to the start' },
});

export const useComingMessage = (): string => useAppIntl().formatMessage(MESSAGES.message);

/** Stands in for every page that the program will have. `onExit` leaves those that have no address of their own. */
export function ComingPage({ onExit }: { readonly onExit?: () => void }) {
  const { formatMessage } = useAppIntl();
  const home = (
    <Link to="/" className={buttonClass()} onClick={onExit}>
      {formatMessage(MESSAGES.home)}
    </Link>
  );
  return (
    <main className="flex min-h-dvh flex-1 flex-col bg-background">
      <EmptyState icon={<Construction />} action={home}>
        {useComingMessage()}
      </EmptyState>
      <AccountArea className="w-54 p-2" />
    </main>
  );
}
ComingPage.preload = () => {};
