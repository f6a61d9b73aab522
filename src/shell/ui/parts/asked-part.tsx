'use no memo';

import { Suspense, useEffect, useEffectEvent, type ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { translate } from '#src/i18n/translate.ts';
import { OptionalPart } from './optional-part.tsx';
import { toast } from '../toasts/toast.ts';
import { useIsServerAway } from './use-is-server-away.ts';

interface AskedPartProps {
  /** Shown until the part has loaded. */
  readonly place?: ReactNode;
  /** False if the part is only preloaded. A failure is then not reported. */
  readonly isAsked?: boolean;
  /** Reports a failure to the user; by default in a toast. */
  readonly announce?: (text: string) => void;
  /** Should unmount the part, so that the next request starts again. */
  readonly onFailure?: (() => void) | undefined;
  /** A `lazyPart`. */
  readonly children: ReactNode;
}

/**
 * Wraps a part that the user has requested, such as a menu. If it can't be loaded, the user is told and the rest of the
 * page continues to work.
 */
export function AskedPart({ place, isAsked = true, announce = toastProblem, onFailure, children }: AskedPartProps) {
  const giveUp = () => {
    if (isAsked) announce(translate(COMMON_MESSAGES.notLoaded));
    onFailure?.();
  };
  return (
    <OptionalPart place={place} onFailure={giveUp}>
      <Suspense fallback={isAsked ? <Awaited place={place} onOffline={giveUp} /> : place}>{children}</Suspense>
    </OptionalPart>
  );
}

const toastProblem = (title: string) => void toast({ title, variant: 'destructive' });

/**
 * Gives up when offline: otherwise the part would appear when the network returns, when the user no longer expects it.
 */
function Awaited({ place, onOffline }: { readonly place: ReactNode; readonly onOffline: () => void }) {
  const isAway = useIsServerAway();
  const giveUp = useEffectEvent(onOffline);
  useEffect(() => {
    if (isAway) giveUp();
  }, [isAway]);
  return place;
}
