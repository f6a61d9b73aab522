// The page of a community with all its panes. Each is loaded when it is opened; a feature adds its pane here.
import { TavrinePage } from '#src/community/page/tavrine-page.tsx';
import type { PageParts } from '#src/community/page/panes/page-parts.ts';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';
import { ComingPage } from './coming-page.tsx';
import { isPageBuilt, PAGES } from './pages.ts';

const PANES: PageParts['panes'] = {
  all: PAGES.FeedPane,
  mentions: lazyPart(async () => (await import('#src/community/page/feed/mentions-pane.tsx')).MentionsPane),
  threads: lazyPart(async () => (await import('#src/community/page/feed/threads-pane.tsx')).ThreadsPane),
};

export const CommunityPage = () => (
  <TavrinePage
    panes={PANES}
    missingPane={<ComingPage />}
    places={{
      notifications: isPageBuilt('NotificationsPage'),
      messages: isPageBuilt('DMsPage'),
      settings: isPageBuilt('SettingsPage'),
    }}
  />
);
