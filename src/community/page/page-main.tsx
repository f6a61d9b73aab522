'use no memo';

import { Suspense, type ReactNode } from 'react';
import type { TavrineRoute } from '#src/shell/routes/route-path.ts';
import { AwaitedPage } from '#src/shell/ui/parts/awaited-page.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { isForumView, useForumAsChat } from '#src/community/view/forum-channels.ts';
import { usePageParts } from '#src/community/view/panes/page-parts.ts';
import { ChannelView } from './channel/channel-view.tsx';

const GoneChannel = lazyPart('page', async () => (await import('./channel/gone-channel.tsx')).GoneChannel);

export interface PageMainProps {
  readonly route: TavrineRoute;
  readonly header?: ReactNode;
}

/** Renders what the address names: a pane or the current channel. */
export function PageMain({ header, route }: PageMainProps) {
  const { channels, panes } = usePageParts();
  const { channel, control } = useCommunityPage();
  const forumAsChat = useForumAsChat();
  if (route.pane) {
    const Pane = panes[route.pane];
    return (
      <>
        {header}
        <Suspense fallback={<AwaitedPage />}>{Pane && <Pane />}</Suspense>
      </>
    );
  }
  if (control && !channel && route.channelId) {
    return (
      <>
        {header}
        <Suspense fallback={<AwaitedPage />}>
          <GoneChannel key={route.channelId} id={route.channelId} />
        </Suspense>
      </>
    );
  }
  const isChat = !channel?.view || (channel.view === 'forum' && !isForumView(channel, forumAsChat));
  const View = isChat ? undefined : channels.views[channel.view];
  if (!View) return <ChannelView route={route} header={header} />;
  const place = (
    <>
      {header}
      <AwaitedPage />
    </>
  );
  return (
    <Suspense fallback={place}>
      <View route={route} header={header} />
    </Suspense>
  );
}
