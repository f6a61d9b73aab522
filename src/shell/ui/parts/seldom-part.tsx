'use no memo';

import { Suspense, type ReactNode } from 'react';
import { OptionalPart } from './optional-part.tsx';

interface SeldomPartProps {
  /** A placeholder of the same height as the part, to avoid layout shifts. It stays if the part can't be loaded. */
  readonly place?: ReactNode;
  readonly onFailure?: () => void;
  /** A `lazyPart`. */
  readonly children: ReactNode;
}

/** Wraps a part that few users see. Its code is loaded when it is first shown. */
export const SeldomPart = ({ place, onFailure, children }: SeldomPartProps) => (
  <OptionalPart place={place} {...(onFailure && { onFailure })}>
    <Suspense fallback={place}>{children}</Suspense>
  </OptionalPart>
);
