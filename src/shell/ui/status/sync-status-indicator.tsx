import { Suspense } from 'react';
import { useDelayedFlag } from '../../gestures/use-delayed-flag.ts';
import { lazyPart } from '../parts/lazy-part.tsx';
import { OptionalPart } from '../parts/optional-part.tsx';

const SyncStatusRing = lazyPart('page', async () => (await import('./sync-status-ring.tsx')).SyncStatusRing);

/** Most reads finish sooner, and an indicator that flashes would only distract. */
const SHOW_AFTER_MS = 700;

export interface SyncStatusIndicatorProps {
  /** The current reads, oldest first. */
  readonly activities: readonly { readonly label: string; readonly detail?: string; readonly scope?: string }[];
  /** The scope of the visible conversation, whose reads are shown first. */
  readonly priorityScope?: string | undefined;
  readonly className?: string;
}

/** A spinning ring that shows what the device is currently syncing. */
export function SyncStatusIndicator(props: SyncStatusIndicatorProps) {
  const isShown = useDelayedFlag(props.activities.length > 0, SHOW_AFTER_MS);
  return (
    isShown && (
      <OptionalPart>
        <Suspense>
          <SyncStatusRing {...props} />
        </Suspense>
      </OptionalPart>
    )
  );
}
