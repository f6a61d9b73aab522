import type { ReactNode } from 'react';
import { shareWebOrigin } from '#src/core/config/web-origin.ts';

/** Opens in a new tab, so that the user doesn't lose anything on this page. */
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
