import { Compass, Palette, Plus } from 'lucide-react';
import { useId, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { RailSlot } from '#src/shell/ui/panes/rail-slot.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart, wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { ProfileCardProvider } from '#src/shell/ui/people/profile-preview-card.tsx';
import type { DiscoverScope } from '#src/community/admin/listings/curation/use-discover-authors.ts';
import { useDiscoverCuration } from '#src/community/admin/listings/curation/use-discover-curation.ts';
import { CommunityGrid } from './community-grid.tsx';
import { HINTS, ScopeInfo, ScopeMenu, ScopeTabs } from './scope.tsx';
import { ThemeGrid } from './theme-grid.tsx';

type View = 'communities' | 'themes';

const TITLES = messageDescriptorMap({
  communities: { id: 'discoverPage.title', defaultMessage: 'Discover' },
  themes: { id: 'ostrel.library', defaultMessage: 'Emoji packs & themes' },
});
const PLACEHOLDERS = messageDescriptorMap({
  communities: { id: 'discoverPage.tab.communitiesPlaceholder', defaultMessage: 'Search communities…' },
  themes: { id: 'discoverPage.tab.themesPlaceholder', defaultMessage: 'Search themes…' },
});
const BLURBS = messageDescriptorMap({
  communities: {
    id: 'discoverPage.tab.communitiesBlurb',
    defaultMessage: 'Encrypted communities you can join with a link.',
  },
  themes: {
    id: 'discoverPage.tab.themesBlurb',
    defaultMessage: 'Community-made color themes you can preview and apply in a tap.',
  },
});
const MESSAGES = messageDescriptorMap({
  themes: { id: 'discoverPage.tab.themes', defaultMessage: 'Themes' },
  addCommunity: { id: 'discoverPage.addCommunity', defaultMessage: 'Add your community' },
  newTheme: { id: 'discoverPage.newTheme', defaultMessage: 'New theme' },
  createTheme: { id: 'discoverPage.createTheme', defaultMessage: 'Create theme' },
  unfilteredOff: { id: 'discoverPage.unfilteredOff', defaultMessage: 'Turn off' },
});

const ShareToDiscoverDialog = lazyPart(
  'elsewhere',
  async () => (await import('#src/community/moderation/listings/share-to-discover-dialog.tsx')).ShareToDiscoverDialog,
);
const ThemeCreatorDialog = lazyPart(
  'elsewhere',
  async () => (await import('#src/personal/themes/theme-creator-dialog.tsx')).ThemeCreatorDialog,
);

const viewOf = (search: string): View =>
  new URLSearchParams(search).get('tab') === 'communities' ? 'communities' : 'themes';

/** Themes and communities that users have shared with everyone. */
export function DiscoverPage() {
  const { formatMessage } = useAppIntl();
  const { key, search } = useLocation();
  const swipes = useSwipeRailLayout();
  const isSignedIn = useCurrentUser().user !== undefined;
  const [view, setView] = useState(() => viewOf(search));
  const [visit, setVisit] = useState(key);
  // The settings link to this page too, and may be open on top of it.
  if (visit !== key) {
    setVisit(key);
    setView(viewOf(search));
  }
  const [queries, setQueries] = useState<Readonly<Record<View, string>>>({ communities: '', themes: '' });
  const [chosenScope, setScope] = useState<DiscoverScope>('network');
  const scope = isSignedIn ? chosenScope : 'network';
  const titleId = useId();
  const title = formatMessage(TITLES[view]);
  usePageTitle(title);
  const Grid = view === 'communities' ? CommunityGrid : ThemeGrid;
  return (
    <>
      {swipes && <RailSlot />}
      <main className="flex h-full min-w-0 flex-1 flex-col bg-background pt-[env(safe-area-inset-top)]">
        <header className="flex h-12 flex-none items-center gap-2 border-b border-chrome-divider bg-chrome px-4 max-sidebar:sr-only">
          <Compass aria-hidden />
          <h1 id={titleId} ref={takeLostFocus} tabIndex={-1} className="me-auto truncate text-base font-semibold">
            {title}
          </h1>
          <div className="contents max-sidebar:hidden">
            {isSignedIn && <ScopeTabs scope={scope} onChange={setScope} />}
            <ScopeInfo scope={scope} />
          </div>
        </header>
        {/* Leaves space for a scroll bar as well, so that its edges are aligned with the cards. */}
        <div className="-mb-1 flex-none overflow-hidden pb-1 [scrollbar-gutter:stable]">
          <div className="mx-auto grid w-full max-w-7xl grid-cols-1 gap-2 px-3 pt-3 sidebar:px-4 sidebar:pt-4">
            <p className="text-muted-foreground max-sidebar:hidden">{formatMessage(BLURBS[view])}</p>
            <div className="flex items-center gap-2 max-sidebar:flex-wrap">
              <PillTabs<View>
                tabs={[{ id: 'themes', icon: <Palette />, label: formatMessage(MESSAGES.themes) }]}
                value={view}
                onChange={setView}
                labels="always"
                className="me-auto flex-none p-0!"
              />
              <SearchField
                value={queries[view]}
                placeholder={formatMessage(PLACEHOLDERS[view])}
                className="min-w-0 flex-1 max-sidebar:order-last max-sidebar:basis-full"
                onChange={(text) => setQueries({ ...queries, [view]: text })}
              />
              <div className="sidebar:hidden">
                <ScopeMenu scope={scope} onChange={setScope} />
              </div>
              {isSignedIn && <CreateButton view={view} />}
            </div>
            {scope === 'network' && <UnfilteredNotice />}
          </div>
        </div>
        <ScrollArea
          aria-labelledby={titleId}
          className="min-h-0 flex-1 pb-[env(safe-area-inset-bottom)] [scrollbar-gutter:stable]"
        >
          <div className="mx-auto w-full max-w-7xl p-3 sidebar:p-4">
            <ProfileCardProvider>
              <Grid key={view} query={queries[view]} scope={scope} />
            </ProfileCardProvider>
          </div>
        </ScrollArea>
      </main>
    </>
  );
}

/** Adds something to the current view. */
function CreateButton({ view }: { readonly view: View }) {
  const { formatMessage } = useAppIntl();
  const [open, setOpen] = useState<View>();
  const close = () => setOpen(undefined);
  const isCommunity = view === 'communities';
  return (
    <>
      <Button
        icon={<Plus />}
        {...wayTo(isCommunity ? ShareToDiscoverDialog : ThemeCreatorDialog)}
        onClick={() => setOpen(view)}
        className="flex-none max-sidebar:px-3"
      >
        <span className="max-sidebar:hidden">
          {formatMessage(isCommunity ? MESSAGES.addCommunity : MESSAGES.newTheme)}
        </span>
        <span className="sr-only sidebar:hidden">
          {formatMessage(isCommunity ? MESSAGES.addCommunity : MESSAGES.createTheme)}
        </span>
      </Button>
      {open && (
        <AskedPart onFailure={close}>
          {open === 'communities' ? <ShareToDiscoverDialog onClose={close} /> : <ThemeCreatorDialog onClose={close} />}
        </AskedPart>
      )}
    </>
  );
}

/** Says that the content is unfiltered, with a button to change that. */
function UnfilteredNotice() {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  if (!useDiscoverCuration().everyone) return null;
  return (
    <p className="flex flex-wrap items-center gap-2 text-sm text-muted-foreground">
      {formatMessage(HINTS.everyone)}
      <Button
        variant="ghost"
        size="small"
        onClick={() => updateConfig((config) => ({ ...config, discoverUnfiltered: false }))}
      >
        {formatMessage(MESSAGES.unfilteredOff)}
      </Button>
    </p>
  );
}
