import { useContext, useState, type ReactNode } from 'react';
import { DM_RELAY_LIST_KIND } from '#src/accounts/lists/dm-relays/dm-relay-list.ts';
import { useDmRelayList } from '#src/accounts/lists/dm-relays/use-dm-relay-list.ts';
import { useBlossomServerList } from '#src/accounts/lists/media-servers/use-blossom-server-list.ts';
import { SEARCH_RELAY_LIST_KIND } from '#src/accounts/lists/search-relays/search-relay-list.ts';
import { useSearchRelayList } from '#src/accounts/lists/search-relays/use-search-relay-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { noteRelayChoice } from '#src/accounts/settings/live/relay-choices.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { accountWriteRelays } from '#src/core/config/account-relays.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import {
  DEFAULT_APP_RELAYS,
  DEFAULT_BROADCAST_RELAYS,
  DEFAULT_COMMUNITY_RELAYS,
  DEFAULT_DM_RELAYS,
  DEFAULT_SEARCH_RELAYS,
} from '#src/core/config/relays.ts';
import { useSetting, useSettings } from '#src/core/config/use-setting.ts';
import { DEFAULT_BLOSSOM_SERVERS, resolveBlossomServers } from '#src/core/media/media-servers.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { RelayLed, SLOW_RELAY_MS } from '#src/shell/ui/relays/relay-led.tsx';
import { RelayListEditor } from '#src/shell/ui/relays/relay-list-editor.tsx';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { DmInboxNotice } from '#src/dm/ui/starting/dm-inbox-notice.tsx';
import { useDmInboxSetup } from '#src/dm/ui/starting/use-dm-inbox-setup.ts';
import { AdvancedRelaySettings } from './advanced-relay-settings.tsx';
import { BlossomServerListEditor } from './blossom-server-list-editor.tsx';
import { PublishedListPart } from './published-list-part.tsx';
import { SetupListRow } from './setup-list-row.tsx';
import { usePublishedEntries } from './use-published-entries.ts';
import { usePublishedList } from './use-published-list.ts';

const MESSAGES = messageDescriptorMap({
  yourRelays: { id: 'relaysSettings.yourRelays', defaultMessage: 'Your relays' },
  yourRelaysInfo: {
    id: 'relaysSettings.yourRelaysInfo',
    defaultMessage:
      'Relays are servers that store and pass along your profile, messages and lists. OSTREL picked these for you; change any of them here, just as at sign-up.',
  },
  noHomeRelays: {
    id: 'relaysSettings.noHomeRelays',
    defaultMessage: "No home relays in use. Your profile and lists won't load or sync until you add one.",
  },
});

const LISTS = messageDescriptorMap({
  home: { id: 'relaysSettings.home', defaultMessage: 'Home' },
  dm: { id: 'relaysSettings.messages', defaultMessage: 'Messages' },
  search: { id: 'relaysSettings.search', defaultMessage: 'Search' },
  media: { id: 'relaysSettings.media', defaultMessage: 'Media' },
  community: { id: 'relaysSettings.communities', defaultMessage: 'Communities' },
  broadcast: { id: 'relaysSettings.broadcast', defaultMessage: 'Broadcast' },
});
type ListName = keyof typeof LISTS;

const DETAILS = messageDescriptorMap({
  home: {
    id: 'relaysSettings.homeDetail',
    defaultMessage: "Stores your profile, follows and settings. Every other list here may be empty; this one can't.",
  },
  dm: {
    id: 'relaysSettings.messagesDetail',
    defaultMessage: 'Other apps deliver your direct messages here. OSTREL also checks your home relays.',
  },
  search: {
    id: 'relaysSettings.searchDetail',
    defaultMessage: 'Used to find people and communities by name (NIP-50).',
  },
  media: {
    id: 'relaysSettings.mediaDetail',
    defaultMessage:
      'Your uploads go here. A file is sent to every server in the list; links point at the primary one, first in the list, and the others keep a copy in case it goes away.',
  },
  mediaDefaults: {
    id: 'relaysSettings.mediaDetailDefaults',
    defaultMessage:
      "Your uploads go here. A file is sent to every server in the list; links point at the primary one, first in the list, and the others keep a copy in case it goes away. These are OSTREL's servers. Changing the list makes it your own and saves it to your account.",
  },
  community: {
    id: 'relaysSettings.communitiesDetail',
    defaultMessage: 'Default relays for communities you create. Each community can change its own afterwards.',
  },
  broadcast: {
    id: 'relaysSettings.broadcastDetail',
    defaultMessage:
      'Extra relays your public profile is sent to, so people on other Nostr apps see it. OSTREL never reads from them or sends messages here.',
  },
});

const EMPTY = messageDescriptorMap({
  home: { id: 'relaysSettings.homeEmpty', defaultMessage: "None. Add a relay, or reset to OSTREL's defaults." },
  dm: {
    id: 'relaysSettings.messagesEmpty',
    defaultMessage: "None. OSTREL users can still reach you on your home relays; other apps can't.",
  },
  search: { id: 'relaysSettings.searchEmpty', defaultMessage: 'None. Search uses your home relays.' },
  community: {
    id: 'relaysSettings.communitiesEmpty',
    defaultMessage: 'None. New communities use the shared Tavrine relays.',
  },
  broadcast: {
    id: 'relaysSettings.broadcastEmpty',
    defaultMessage: 'None. Your public profile goes only to your home relays.',
  },
});

const LEGEND = messageDescriptorMap({
  up: { id: 'relaysSettings.legendUp', defaultMessage: 'Reachable' },
  slow: { id: 'relaysSettings.legendSlow', defaultMessage: 'Slow (over 1 s)' },
  down: { id: 'relaysSettings.legendDown', defaultMessage: 'Unreachable' },
  checking: { id: 'relaysSettings.legendChecking', defaultMessage: 'Checking' },
  note: {
    id: 'relaysSettings.legendNote',
    defaultMessage:
      'Each light shows whether that relay or server answered a recent check, and blinks faster the quicker it answered. The number beside it is how long the answer took.',
  },
});

/** The account's relays and media servers. */
export function RelaysSettings() {
  return (
    <>
      <RelayLists />
      <AdvancedRelaySettings />
    </>
  );
}

function RelayLists() {
  const { formatMessage } = useAppIntl();
  const { getConfig, updateConfig } = useAppContext();
  const settings = useSettings([
    'appRelays',
    'dmRelays',
    'searchRelays',
    'communityRelays',
    'broadcastRelays',
    'useAppRelays',
    'useUserRelays',
  ]);
  const pubkey = useCurrentUser().user?.pubkey;
  const isSignedIn = pubkey !== undefined;
  const published = usePublishedEntries();
  const dmList = useDmRelayList();
  const searchList = useSearchRelayList();
  const change = (part: Partial<AppConfig>) => updateConfig((current) => ({ ...current, ...part }));
  const choose = (kind: number, part: Partial<AppConfig>, isPublished: boolean) => {
    if (pubkey && !isPublished) noteRelayChoice(pubkey, kind);
    change(part);
  };
  const [dmRelays, changeDmRelays] = usePublishedList(
    settings.dmRelays,
    (urls, isPublished) => choose(DM_RELAY_LIST_KIND, { dmRelays: urls }, isPublished),
    isSignedIn ? dmList.publish : undefined,
  );
  const [searchRelays, changeSearchRelays] = usePublishedList(
    settings.searchRelays,
    (urls, isPublished) => choose(SEARCH_RELAY_LIST_KIND, { searchRelays: urls }, isPublished),
    isSignedIn ? async (...lists) => (await searchList.publish(...lists)).relays : undefined,
  );

  const isSearch = useContext(SettingsSearchContext);
  const { isMissing: isInboxMissing } = useDmInboxSetup();
  /** Null when the user has closed it. */
  const [openList, setOpenList] = useState<ListName | null>();
  // It stays open after publishing, so that the user can read what has changed.
  if (isInboxMissing && openList === undefined) setOpenList('dm');
  const rowOf = (name: ListName, urls: readonly string[]) => ({
    label: formatMessage(LISTS[name]),
    detail: formatMessage(DETAILS[name]),
    urls,
    isOpen: isSearch || openList === name,
    onOpenChange: (isOpen: boolean) => setOpenList(isOpen ? name : null),
  });
  const list = (
    name: Exclude<ListName, 'media'>,
    relays: readonly string[],
    onChange: (urls: readonly string[]) => void,
    defaults: () => readonly string[],
    { before, after, min }: { readonly before?: ReactNode; readonly after?: ReactNode; readonly min?: number } = {},
  ) => (
    <SetupListRow {...rowOf(name, relays)}>
      {before}
      <RelayListEditor
        relays={relays}
        onChange={onChange}
        onReset={() => onChange([...defaults()])}
        emptyText={formatMessage(EMPTY[name])}
        min={min}
      />
      {after}
    </SetupListRow>
  );
  const hasHome =
    (settings.useAppRelays && settings.appRelays.length > 0) || (settings.useUserRelays && published.length > 0);
  return (
    <SettingsSection
      id="app-relays"
      title={formatMessage(MESSAGES.yourRelays)}
      info={formatMessage(MESSAGES.yourRelaysInfo)}
    >
      {!hasHome && (
        <SettingsRow>
          <ErrorLine>{formatMessage(MESSAGES.noHomeRelays)}</ErrorLine>
        </SettingsRow>
      )}
      {list(
        'home',
        settings.appRelays,
        (urls) => change({ appRelays: urls }),
        () => DEFAULT_APP_RELAYS,
        { after: isSignedIn && <PublishedListPart />, min: 1 },
      )}
      {list('dm', dmRelays, changeDmRelays, () => [...accountWriteRelays(getConfig(), pubkey), ...DEFAULT_DM_RELAYS], {
        before: <DmInboxNotice className="mx-4 mb-2" />,
      })}
      {list('search', searchRelays, changeSearchRelays, () => DEFAULT_SEARCH_RELAYS)}
      <MediaServers rowOf={(servers) => rowOf('media', servers)} />
      {list(
        'community',
        settings.communityRelays,
        (urls) => change({ communityRelays: urls }),
        () => DEFAULT_COMMUNITY_RELAYS,
      )}
      {list(
        'broadcast',
        settings.broadcastRelays,
        (urls) => change({ broadcastRelays: urls }),
        () => DEFAULT_BROADCAST_RELAYS,
      )}
      <SettingsRow>
        <RelayLedLegend />
      </SettingsRow>
    </SettingsSection>
  );
}

interface MediaServersProps {
  readonly rowOf: (servers: readonly string[]) => Omit<Parameters<typeof SetupListRow>[0], 'children'>;
}

function MediaServers({ rowOf }: MediaServersProps) {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const isSignedIn = useCurrentUser().user !== undefined;
  const { publish } = useBlossomServerList();
  const [own, change] = usePublishedList(
    useSetting('blossomServerMetadata').servers,
    (servers, isPublished) => {
      // A published list must be replaceable by the next version from a relay, whatever its date, which can be old if a
      // relay didn't answer.
      const updatedAt = isPublished ? 0 : nowSeconds();
      updateConfig((current) => ({ ...current, blossomServerMetadata: { servers, updatedAt } }));
    },
    isSignedIn ? async (...lists) => (await publish(...lists)).servers : undefined,
  );
  const { servers, preferred } = resolveBlossomServers({ servers: own });
  const row = rowOf(servers);
  const areDefaults = own.length === 0;
  return (
    <SetupListRow
      {...row}
      kind="media-servers"
      id="settings-uploads"
      detail={areDefaults ? formatMessage(DETAILS.mediaDefaults) : row.detail}
    >
      <BlossomServerListEditor
        servers={servers}
        onChange={change}
        onReset={() => change([...DEFAULT_BLOSSOM_SERVERS])}
        primary={preferred}
        areDefaults={areDefaults}
      />
    </SetupListRow>
  );
}

function RelayLedLegend() {
  const { formatMessage } = useAppIntl();
  const lights = [
    { name: 'up', alive: true },
    { name: 'slow', alive: true, ms: SLOW_RELAY_MS },
    { name: 'down', alive: false },
    { name: 'checking' },
  ] as const;
  return (
    <div className="grid gap-2 text-sm text-muted-foreground">
      <p className="flex flex-wrap gap-x-4 gap-y-1">
        {lights.map(({ name, ...liveness }, at) => (
          <span key={name} className="flex items-center gap-1.5">
            <RelayLed {...liveness} phase={at} decorative />
            {formatMessage(LEGEND[name])}
          </span>
        ))}
      </p>
      <p>{formatMessage(LEGEND.note)}</p>
    </div>
  );
}
