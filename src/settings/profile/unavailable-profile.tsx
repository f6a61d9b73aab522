import { UserRoundX } from 'lucide-react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';

const UNAVAILABLE = { id: 'userBanned.title', defaultMessage: 'This account is unavailable in OSTREL' };

/** In the place of everything about somebody whom the operator has blocked. */
export function UnavailableProfile() {
  const { formatMessage } = useAppIntl();
  return (
    <div className="grid h-full">
      <EmptyState icon={<UserRoundX />}>{formatMessage(UNAVAILABLE)}</EmptyState>
    </div>
  );
}
