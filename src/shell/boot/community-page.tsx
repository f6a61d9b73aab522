// The page of a community with all its panes. Each is loaded when it is opened; a feature adds its pane here.
import { TavrinePage } from '#src/community/page/tavrine-page.tsx';
import type { PageParts } from '#src/community/page/panes/page-parts.ts';
import { ComingPage } from './coming-page.tsx';
import { isPageBuilt } from './pages.ts';

const PANES: PageParts['panes'] = {};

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
