import type { ReactNode } from 'react';
import { useIsPageComplete } from './page-wave.ts';
import { SeldomPart } from './seldom-part.tsx';

/** Around a `lazyPart` of the page that is always there: it begins when the page has everything. */
export const LaterPart = ({ children }: { readonly children: ReactNode }) =>
  useIsPageComplete() && <SeldomPart>{children}</SeldomPart>;
