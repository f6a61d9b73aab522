import type { ReactNode } from 'react';
import { useIsPageComplete } from './page-wave.ts';
import { SeldomPart } from './seldom-part.tsx';

export interface LaterPartProps {
  /** A placeholder of the same size as the part, to avoid layout shifts. */
  readonly place?: ReactNode;
  /** Mounts the part before the page is complete. */
  readonly isNeeded?: boolean;
  readonly children: ReactNode;
}

/** Wraps a `lazyPart` of the page that is always shown. It mounts when the page is complete. */
export const LaterPart = ({ children, isNeeded, place }: LaterPartProps) =>
  useIsPageComplete() || isNeeded ? <SeldomPart place={place}>{children}</SeldomPart> : place;
