import { CloudAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useRelaysAway } from '#src/core/wire/use-relays-away.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '../../gestures/use-delayed-flag.ts';
import { EmptyState } from './empty-state.tsx';

/** A lost connection is usually replaced within this time. */
const RECONNECT_MS = 3_000;

interface UnlessAwayProps {
  /** The relays that have the list; by default, all that the account uses. */
  readonly relays?: readonly RelayUrl[] | undefined;
  /** What an empty or loading list shows. */
  readonly children: ReactNode;
}

/**
 * For lists that are loaded in the background. While no relay can be reached, it says that the list couldn't be loaded,
 * because nobody knows whether it is empty.
 */
export function UnlessAway({ children, relays }: UnlessAwayProps) {
  const { formatMessage } = useAppIntl();
  const isAway = useDelayedFlag(useRelaysAway(relays), RECONNECT_MS);
  return isAway ? <EmptyState icon={<CloudAlert />}>{formatMessage(COMMON_MESSAGES.notLoaded)}</EmptyState> : children;
}
