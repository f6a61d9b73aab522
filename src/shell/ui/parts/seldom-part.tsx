import { Suspense, type ReactNode } from 'react';
import { OptionalPart } from './optional-part.tsx';

interface SeldomPartProps {
  /** As high as the part, so that nothing moves when it comes. It stays when the part can't be loaded. */
  readonly place?: ReactNode;
  readonly onFailure?: () => void;
  /** A `lazyPart`. */
  readonly children: ReactNode;
}

/** Around what few readers meet: it is loaded with the first one that is shown. */
export const SeldomPart = ({ place, onFailure, children }: SeldomPartProps) => (
  <OptionalPart place={place} {...(onFailure && { onFailure })}>
    <Suspense fallback={place}>{children}</Suspense>
  </OptionalPart>
);
