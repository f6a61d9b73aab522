import { Suspense, useEffect, useEffectEvent, type ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { translate } from '#src/i18n/translate.ts';
import { OptionalPart } from './optional-part.tsx';
import { toast } from '../toasts/toast.ts';
import { useIsServerAway } from './use-is-server-away.ts';

interface AskedPartProps {
  /** Stands there until it comes. */
  readonly place?: ReactNode;
  /** False while it is only made ready for somebody who may ask: nobody needs to hear then that it doesn't come. */
  readonly isAsked?: boolean;
  /** Shows a failure to the person. By default a toast does. */
  readonly announce?: (text: string) => void;
  /** Takes the part away, so that asking again begins anew. */
  readonly onFailure?: (() => void) | undefined;
  /** A `lazyPart`. */
  readonly children: ReactNode;
}

/** Around what somebody has asked for, such as a menu. Should it not come, they hear of it, and everything else goes on. */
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

/** Without a network the part would come with the next one, when nobody waits for it any more. */
function Awaited({ place, onOffline }: { readonly place: ReactNode; readonly onOffline: () => void }) {
  const isAway = useIsServerAway();
  const giveUp = useEffectEvent(onOffline);
  useEffect(() => {
    if (isAway) giveUp();
  }, [isAway]);
  return place;
}
