'use no memo';

import { createContext, Suspense, useContext, type ReactNode } from 'react';
import { OptionalPart } from '../parts/optional-part.tsx';

export interface AccountAreaProps {
  readonly className?: string;
}

/** Renders the signed-in account with its menu. The layout provides it; otherwise nothing is shown. */
export const AccountAreaContext = createContext<(props: AccountAreaProps) => ReactNode>(() => null);

/** The account, shown at the bottom of a page's navigation. */
export function AccountArea(props: AccountAreaProps) {
  const draw = useContext(AccountAreaContext);
  return (
    <OptionalPart>
      {/* Reserves the space while the code is loading. */}
      <Suspense fallback={<div className="h-10 touch:h-11" />}>{draw(props)}</Suspense>
    </OptionalPart>
  );
}
