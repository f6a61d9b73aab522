import { Suspense } from 'react';
import type { TavrineRoute } from '#src/shell/routes/route-path.ts';
import { Spinner } from '#src/shell/ui/spinner.tsx';
import { ChannelView } from './channel/channel-view.tsx';
import { usePageParts } from './panes/page-parts.ts';

/** What the address asks for: a pane, or else the conversation of a channel. */
export function PageMain({ route }: { readonly route: TavrineRoute }) {
  const { missingPane, panes } = usePageParts();
  if (!route.pane) return <ChannelView route={route} />;
  const Pane = panes[route.pane];
  if (!Pane) return missingPane;
  return (
    <Suspense fallback={<Spinner className="m-auto size-6" />}>
      <Pane />
    </Suspense>
  );
}
