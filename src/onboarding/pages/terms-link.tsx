import type { ReactNode } from 'react';
import { shareWebOrigin } from '#src/core/config/web-origin.ts';

/** In a tab of its own: what the person was in the middle of stays. */
export const TermsLink = ({ children }: { readonly children: ReactNode }) => (
  <a
    href={`${shareWebOrigin()}/terms`}
    target="_blank"
    rel="noreferrer"
    className="underline underline-offset-3 hover:text-foreground"
  >
    {children}
  </a>
);
