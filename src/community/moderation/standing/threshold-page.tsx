import type { ReactNode } from 'react';
import { BrandAnimationStyles } from '#src/shell/ui/brand/brand-animation-styles.tsx';
import { SarvikCrest } from '#src/shell/ui/brand/crest.tsx';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { InvitesLink } from './invites-link.tsx';

interface ThresholdPageProps {
  readonly title: string;
  readonly children: ReactNode;
}

/** The layout of pages for signed-in users who aren't members yet. */
export function ThresholdPage({ children, title }: ThresholdPageProps) {
  usePageTitle(title);
  return (
    <main
      data-threshold=""
      className="flex h-full min-w-0 flex-1 overflow-y-auto bg-background pt-[env(safe-area-inset-top)] pb-[env(safe-area-inset-bottom)]"
    >
      <BrandAnimationStyles />
      <div className="m-auto grid w-full max-w-96 justify-items-center px-6 py-8 text-center">
        <SarvikCrest size={88} />
        <h1 ref={takeLostFocus} tabIndex={-1} className="mt-6 mb-1 px-2 text-xl font-semibold">
          {title}
        </h1>
        {children}
        <InvitesLink />
      </div>
    </main>
  );
}
