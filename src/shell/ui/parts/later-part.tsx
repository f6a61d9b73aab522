import type { ReactNode } from 'react';
import { useIsPageComplete } from './page-wave.ts';
import { SeldomPart } from './seldom-part.tsx';

export interface LaterPartProps {
  /** As large as the part, so that nothing moves when it comes. */
  readonly place?: ReactNode;
  readonly children: ReactNode;
}

/** Around a `lazyPart` of the page that is always there: it begins when the page has everything. */
export const LaterPart = ({ children, place }: LaterPartProps) =>
  useIsPageComplete() ? <SeldomPart place={place}>{children}</SeldomPart> : place;
