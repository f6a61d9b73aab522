'use no memo';

import { Suspense, type ReactNode } from 'react';
import type { TavrineRoute } from '#src/shell/routes/route-path.ts';
import { AwaitedPage } from '#src/shell/ui/parts/awaited-page.tsx';
import { ChannelView } from './channel/channel-view.tsx';
import { usePageParts } from '#src/community/view/panes/page-parts.ts';

export interface PageMainProps {
  readonly route: TavrineRoute;
  readonly header?: ReactNode;
}

/** What the address asks for: a pane, or else the conversation of a channel. */
export function PageMain({ header, route }: PageMainProps) {
  const { missingPane, panes } = usePageParts();
  if (!route.pane) return <ChannelView route={route} header={header} />;
  const Pane = panes[route.pane];
  return (
    <>
      {header}
      <Suspense fallback={<AwaitedPage />}>{Pane ? <Pane /> : missingPane}</Suspense>
    </>
  );
}
