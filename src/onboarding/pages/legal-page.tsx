import type { ReactNode } from 'react';
import { DetailPage } from '#src/shell/ui/panes/detail-page.tsx';

interface LegalPageProps {
  readonly title: string;
  /** Date of the last change. */
  readonly updated?: string;
  readonly children: ReactNode;
}

/** A page of text in sections. */
export const LegalPage = ({ title, updated, children }: LegalPageProps) => (
  <DetailPage title={title}>
    <article className="grid gap-6 pb-8 text-base">
      {updated && <p className="text-sm text-muted-foreground">Last updated: {updated}</p>}
      {children}
    </article>
  </DetailPage>
);

export const LegalSection = ({ heading, children }: { readonly heading: ReactNode; readonly children: ReactNode }) => (
  <section className="grid gap-2 wrap-anywhere [&_a]:underline [&_a]:underline-offset-3 [&_ul]:grid [&_ul]:list-disc [&_ul]:gap-1.5 [&_ul]:ps-5">
    <h2 className="font-semibold">{heading}</h2>
    {children}
  </section>
);
