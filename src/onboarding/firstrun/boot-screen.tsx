import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { HAS_GROUP_PAGES } from '#src/core/config/build-config.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { coverPage, uncoverPage, useIsPageCovered } from '#src/core/sync/page-cover.ts';
import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { isOnline } from '#src/shell/routes/online.ts';
import { BootTerminal } from '#src/shell/ui/brand/boot-terminal.tsx';
import { BrandAnimationStyles } from '#src/shell/ui/brand/brand-animation-styles.tsx';
import { BrandMark } from '#src/shell/ui/brand/brand-mark.tsx';
import { SarvikCrest } from '#src/shell/ui/brand/crest.tsx';
import type { BootLine } from '#src/shell/ui/brand/exit-log.ts';
import type { GroupListData } from '#src/accounts/lists/groups/load-group-list.ts';
import { GROUP_LISTS_KEY } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { settingsDocQueryKey } from '#src/accounts/settings/documents/settings-doc-key.ts';
import { liveCommunityEntries } from '#src/community/sync/list/live-entries.ts';
import type { CommunityListQueryData } from '#src/community/sync/list/types.ts';

const MESSAGES = messageDescriptorMap({
  signingIn: { id: 'bootScreen.signingIn', defaultMessage: 'signing in' },
  authenticated: { id: 'useInitialSync.authenticated', defaultMessage: 'authenticated {key}' },
  offline: { id: 'useInitialSync.offlineMode', defaultMessage: 'offline mode active' },
  relays: { id: 'useInitialSync.phase.relays', defaultMessage: 'locating signed relay map' },
  settings: { id: 'useInitialSync.phase.settings', defaultMessage: 'establishing secure channel' },
  groups: { id: 'useInitialSync.phase.groups', defaultMessage: 'mounting channel directory' },
  communities: { id: 'useInitialSync.phase.communities', defaultMessage: 'restoring encrypted communities' },
});
const STATUS = messageDescriptorMap({
  ok: { id: 'useInitialSync.status.ok', defaultMessage: 'OK' },
  mesh: { id: 'useInitialSync.status.mesh', defaultMessage: 'MESH' },
  found: { id: 'useInitialSync.status.found', defaultMessage: '{count} FOUND' },
  appDefaults: { id: 'useInitialSync.status.appDefaults', defaultMessage: 'APP DEFAULTS' },
  restored: { id: 'useInitialSync.status.restored', defaultMessage: 'RESTORED' },
  off: { id: 'useInitialSync.status.off', defaultMessage: 'OFF' },
  channels: {
    id: 'useInitialSync.status.channels',
    defaultMessage: '{count, plural, one {# channel} other {# channels}}',
  },
  communities: {
    id: 'useInitialSync.status.communities',
    defaultMessage: '{count, plural, one {# community} other {# communities}}',
  },
});

/** Shows the page after this time, ready or not. */
const LATEST_MS = 12_000;
const OFFLINE_MS = 400;

/** Animating the covered page's placeholders would take a tenth of the main thread's time. */
const STILL_PAGE = '.skeleton { animation: none !important }';

export interface BootScreenProps {
  readonly pubkey: Pubkey;
  /** Number of relays in the account's relay list; undefined until known. */
  readonly relayCount: number | undefined;
  /** Called when the page is ready. */
  readonly onDone: () => void;
}

/** Covers the page from the login until it is ready, and delays nothing. */
export function BootScreen({ onDone, pubkey, relayCount }: BootScreenProps) {
  const { formatMessage } = useAppIntl();
  const isCovered = useIsPageCovered();
  const [hasBegun, setHasBegun] = useState(false);
  if (isCovered && !hasBegun) setHasBegun(true);
  const isDone = hasBegun && !isCovered;
  const [wasOnline] = useState(isOnline);
  useLayoutEffect(() => {
    coverPage();
    const timer = setTimeout(uncoverPage, wasOnline ? LATEST_MS : OFFLINE_MS);
    return () => {
      clearTimeout(timer);
      uncoverPage();
    };
  }, [wasOnline]);
  const finish = useEffectEvent(onDone);
  useEffect(() => {
    if (isDone) finish();
  }, [isDone]);
  const lines = useBootLines({ pubkey, relayCount, wasOnline });
  if (isDone) return null;
  return (
    // It has hardly any animation, which would slow down the page behind it.
    <output className="fixed inset-0 z-100 flex flex-col items-center justify-center gap-6 bg-background px-6">
      <BrandAnimationStyles />
      <style>{STILL_PAGE}</style>
      <SarvikCrest size={96} />
      <BrandMark tagline={formatMessage(MESSAGES.signingIn)} />
      <div className="h-48 w-full max-w-100">
        <BootTerminal lines={lines} />
      </div>
    </output>
  );
}

interface Progress extends Pick<BootScreenProps, 'pubkey' | 'relayCount'> {
  readonly wasOnline: boolean;
}

/** Progress of the account's services so far. */
function useBootLines({ pubkey, relayCount, wasOnline }: Progress): BootLine[] {
  const { formatMessage } = useAppIntl();
  const isSyncOn = useSetting('automaticSettingsSync');
  const settings = useCached<object | null>(settingsDocQueryKey('metadata', pubkey));
  const list = useCached<CommunityListQueryData>(communityListKey(pubkey))?.list;
  const communityCount = list && liveCommunityEntries(list).length;
  const groups = useCached<GroupListData>([...GROUP_LISTS_KEY, pubkey])?.groups;
  const groupCount = HAS_GROUP_PAGES && groups ? groups.length : 0;

  const line = (id: keyof typeof MESSAGES, status?: MessageDescriptor, values = {}, tone: BootLine['tone'] = 'ok') => ({
    id,
    text: formatMessage(MESSAGES[id], { key: `${pubkey.slice(0, 8)}…${pubkey.slice(-4)}` }),
    ...(status && { status: formatMessage(status, values), tone }),
  });
  const relays = relayCount === 0 ? STATUS.appDefaults : relayCount && STATUS.found;
  const setup = !isSyncOn ? STATUS.off : settings ? STATUS.restored : undefined;
  if (!wasOnline) {
    return [line('authenticated', STATUS.ok), line('offline', STATUS.mesh, {}, 'info')];
  }
  const lines = [
    line('authenticated', STATUS.ok),
    line('relays', relays || undefined, { count: relayCount }, relayCount ? 'ok' : 'info'),
    line('settings', setup, {}, setup === STATUS.restored ? 'ok' : 'info'),
    ...(groupCount > 0 ? [line('groups', STATUS.channels, { count: groupCount })] : []),
    ...(communityCount === 0 ? [] : [line('communities', list && STATUS.communities, { count: communityCount })]),
  ];
  return lines.filter(({ status }) => status !== undefined);
}

/** Reads cached data without requesting it. */
function useCached<Data>(queryKey: readonly unknown[]): Data | undefined {
  const queryClient = useQueryClient();
  return useSyncExternalStore(
    (listener) => queryClient.getQueryCache().subscribe(listener),
    () => queryClient.getQueryData<Data>(queryKey),
  );
}
