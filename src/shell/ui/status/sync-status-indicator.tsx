import { Suspense } from 'react';
import { useDelayedFlag } from '../../gestures/use-delayed-flag.ts';
import { lazyPart } from '../parts/lazy-part.tsx';
import { OptionalPart } from '../parts/optional-part.tsx';

const SyncStatusRing = lazyPart('page', async () => (await import('./sync-status-ring.tsx')).SyncStatusRing);

/** Most reads are over sooner, and a ring that comes and goes is only unrest. */
const SHOW_AFTER_MS = 700;

export interface SyncStatusIndicatorProps {
  /** What is being read, oldest first. */
  readonly activities: readonly { readonly label: string; readonly detail?: string; readonly scope?: string }[];
  /** The room on the screen; what is read for it is named first. */
  readonly priorityScope?: string | undefined;
  readonly className?: string;
}

/** A ring that turns while the device catches up, and says with what. */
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
