import { ClipboardList, Compass, Hash, Network, Plug, SlidersVertical, Tags, type LucideIcon } from 'lucide-react';
import { Suspense, useState } from 'react';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { AwaitedPage } from '#src/shell/ui/parts/awaited-page.tsx';
import { lazyPart, type LazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { openRepositories } from '#src/community/protocol/rules/channel-git.ts';
import { type CommunityPage, useCommunityPage } from '#src/community/view/community-page.ts';

interface SettingsTab {
  readonly id: string;
  readonly icon: LucideIcon;
  readonly label: MessageDescriptor;
  readonly isOpenTo: (page: CommunityPage) => boolean;
  /** Takes no props: it uses `useCommunityPage`. */
  readonly Part: LazyPart<object>;
}

const toAll = (): boolean => true;
const managesMetadata = ({ can, isDissolved }: CommunityPage): boolean => can.manageMetadata && !isDissolved;

/** In tab order. Add new tabs here. */
const TABS: readonly SettingsTab[] = [
  {
    id: 'overview',
    icon: SlidersVertical,
    label: { id: 'communitySettingsView.tab.overview', defaultMessage: 'Overview' },
    isOpenTo: toAll,
    Part: lazyPart('elsewhere', async () => (await import('./overview/overview-tab.tsx')).OverviewTab),
  },
  {
    id: 'channels',
    icon: Hash,
    label: { id: 'communitySettingsView.tab.channels', defaultMessage: 'Channels' },
    isOpenTo: toAll,
    Part: lazyPart('elsewhere', async () => (await import('./channels/channels-tab.tsx')).ChannelsSettingsTab),
  },
  {
    id: 'hashtags',
    icon: Tags,
    label: { id: 'communitySettingsView.tab.hashtags', defaultMessage: 'Hashtags' },
    isOpenTo: managesMetadata,
    Part: lazyPart(
      'elsewhere',
      async () => (await import('./hashtags/hashtag-aliases-editor.tsx')).HashtagAliasesEditor,
    ),
  },
  {
    id: 'areas',
    icon: Compass,
    label: { id: 'areasEditor.tab', defaultMessage: 'Areas' },
    isOpenTo: managesMetadata,
    Part: lazyPart('elsewhere', async () => (await import('./areas/editor/areas-editor.tsx')).AreasEditor),
  },
  {
    id: 'join',
    icon: ClipboardList,
    label: { id: 'apply.settings.tab', defaultMessage: 'Joining' },
    isOpenTo: ({ community }) => community?.controlRoot !== undefined,
    Part: lazyPart('elsewhere', async () => (await import('./apply/apply-form-editor.tsx')).ApplyFormEditor),
  },
  {
    id: 'integrations',
    icon: Plug,
    label: { id: 'communitySettingsView.tab.integrations', defaultMessage: 'Integrations' },
    // Hidden from members if it would be empty.
    isOpenTo: ({ can, channels, isDissolved }) =>
      (can.manageChannels && !isDissolved) || channels.some((channel) => openRepositories(channel).length > 0),
    Part: lazyPart('elsewhere', async () => (await import('./integrations/integrations-tab.tsx')).IntegrationsTab),
  },
  {
    id: 'relays',
    icon: Network,
    label: { id: 'communitySettingsView.tab.network', defaultMessage: 'Network' },
    isOpenTo: toAll,
    Part: lazyPart('elsewhere', async () => (await import('./relays/network-tab.tsx')).NetworkTab),
  },
];

/** The community's settings: visible to all members, editable by staff. */
export function CommunitySettingsPane() {
  const { formatMessage } = useAppIntl();
  const page = useCommunityPage();
  const [chosen, setChosen] = useState('overview');
  const open = TABS.filter(({ isOpenTo }) => isOpenTo(page));
  const tab = open.find(({ id }) => id === chosen) ?? open[0];
  const tabs = open.map(({ icon: Icon, id, label }) => ({
    id,
    icon: <Icon aria-hidden className="size-4" />,
    label: formatMessage(label),
  }));
  return (
    <>
      <PillTabs tabs={tabs} value={tab?.id ?? ''} onChange={setChosen} className="flex-none px-4 pt-2 swipes:px-3" />
      <ScrollArea
        key={tab?.id}
        ref={takeLostFocus}
        aria-label={tab ? formatMessage(tab.label) : ''}
        className="flex min-h-0 flex-1 flex-col px-4 pb-6 swipes:px-3"
      >
        <div className="flex w-full max-w-2xl flex-1 flex-col pt-2">
          <Suspense fallback={<AwaitedPage />}>{tab && <tab.Part />}</Suspense>
        </div>
      </ScrollArea>
    </>
  );
}
