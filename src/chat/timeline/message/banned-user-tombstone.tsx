'use no memo';

import { Ban } from 'lucide-react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

const TOMBSTONE = {
  id: 'bannedUser.tombstone',
  defaultMessage: 'Removed: this account is unavailable in OSTREL',
};

/** Stands in place of what a blocked account has written. */
export function BannedUserTombstone() {
  const { formatMessage } = useAppIntl();
  return (
    <span className="inline-flex items-center gap-1.5 text-muted-foreground italic">
      <Ban aria-hidden className="size-3.5 stroke-2" />
      {formatMessage(TOMBSTONE)}
    </span>
  );
}
