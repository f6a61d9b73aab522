import { Suspense, type ReactNode } from 'react';
import { translate } from '#src/i18n/translate.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { OptionalPart } from './optional-part.tsx';
import { toast } from './toast.ts';

const NOT_LOADED = messageDescriptor({
  id: 'askedPart.notLoaded',
  defaultMessage: "This couldn't be loaded. Check your connection and try again.",
});

interface AskedPartProps {
  /** Stands there until it comes. */
  readonly place?: ReactNode;
  /** Takes the part away, so that asking again begins anew. */
  readonly onFailure?: (() => void) | undefined;
  /** A `lazyPart`. */
  readonly children: ReactNode;
}

/** Around what somebody has asked for, such as a menu. Should it not come, they hear of it, and everything else goes on. */
export const AskedPart = ({ place, onFailure, children }: AskedPartProps) => (
  <OptionalPart
    place={place}
    onFailure={() => {
      toast({ title: translate(NOT_LOADED), variant: 'destructive' });
      onFailure?.();
    }}
  >
    <Suspense fallback={place}>{children}</Suspense>
  </OptionalPart>
);
