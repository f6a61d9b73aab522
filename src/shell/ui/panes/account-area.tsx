import { createContext, Suspense, useContext, type ReactNode } from 'react';
import { OptionalPart } from '../parts/optional-part.tsx';

export interface AccountAreaProps {
  readonly className?: string;
}

/** Draws who is signed in, with the menu of the account. The layout fills it in; without it the place stays empty. */
export const AccountAreaContext = createContext<(props: AccountAreaProps) => ReactNode>(() => null);

/** The account at the foot of a page's navigation. */
export function AccountArea(props: AccountAreaProps) {
  const draw = useContext(AccountAreaContext);
  return (
    <OptionalPart>
      {/* It keeps its place while its code loads. */}
      <Suspense fallback={<div className="h-10 touch:h-11" />}>{draw(props)}</Suspense>
    </OptionalPart>
  );
}
