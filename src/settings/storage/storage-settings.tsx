import { useQuery, useQueryClient } from '@tanstack/react-query';
import {
  Archive,
  BellRing,
  ChevronDown,
  Disc,
  Globe,
  HardDrive,
  Images,
  Mail,
  MessagesSquare,
  Server,
  SlidersVertical,
  Sparkles,
  Users,
} from 'lucide-react';
import { useContext, useState, type ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import {
  clearStorageCache,
  formatStorageBytes,
  storageUsage,
  type CacheId,
  type CacheUsage,
  type DataId,
  type DataPart,
  type DataUsage,
  type StorageUsage,
} from './storage-usage.ts';

/** The storage that the app uses on this device. */
const STORAGE_USAGE_KEY = ['storage-usage'] as const;

const MESSAGES = messageDescriptorMap({
  total: { id: 'storageSettings.total', defaultMessage: 'Used on this device' },
  quota: { id: 'storageSettings.quota', defaultMessage: 'This browser lets OSTREL use up to {quota}.' },
  cachesTitle: { id: 'storageSettings.cachesTitle', defaultMessage: 'Caches' },
  cachesFooter: {
    id: 'storageSettings.cachesFooter',
    defaultMessage: 'Clearing a cache only frees space. OSTREL downloads what it needs again.',
  },
  dataTitle: { id: 'storageSettings.dataTitle', defaultMessage: 'Messages and data' },
  dataFooter: {
    id: 'storageSettings.dataFooter',
    defaultMessage:
      "Message history may exist only on this device, so it can't be cleared here. Logging out removes everything.",
  },
  clear: { id: 'storageSettings.clear', defaultMessage: 'Clear' },
  clearNamed: { id: 'storageSettings.clearNamed', defaultMessage: 'Clear {name}' },
  cleared: { id: 'storageSettings.cleared', defaultMessage: 'Cleared' },
  clearFailed: { id: 'storageSettings.clearFailed', defaultMessage: "Couldn't clear it" },
  events: {
    id: 'storageSettings.events',
    defaultMessage: '{count, plural, one {# item} other {# items}}',
  },
  confirmRecordingsTitle: {
    id: 'storageSettings.confirmRecordingsTitle',
    defaultMessage: 'Delete unsaved recordings?',
  },
  confirmRecordingsDescription: {
    id: 'storageSettings.confirmRecordingsDescription',
    defaultMessage: "These recordings were never saved anywhere else. Once deleted, they're gone.",
  },
});

const NAMES = messageDescriptorMap({
  media: { id: 'storageSettings.media', defaultMessage: 'Media cache' },
  notificationAvatars: { id: 'storageSettings.notificationAvatars', defaultMessage: 'Notification pictures' },
  webCache: { id: 'storageSettings.webCache', defaultMessage: 'Web cache' },
  callRecordings: { id: 'storageSettings.callRecordings', defaultMessage: 'Unsaved call recordings' },
  legacy: { id: 'storageSettings.legacy', defaultMessage: 'Data from older versions' },
  dms: { id: 'storageSettings.dms', defaultMessage: 'Direct messages' },
  communities: { id: 'storageSettings.communities', defaultMessage: 'Communities' },
  servers: { id: 'storageSettings.servers', defaultMessage: 'Relay servers' },
  profiles: { id: 'storageSettings.profiles', defaultMessage: 'Profiles and lists' },
  otherData: { id: 'storageSettings.otherData', defaultMessage: 'Other events' },
  settings: { id: 'storageSettings.settings', defaultMessage: 'Settings and sync state' },
});

const CACHE_DESCRIPTIONS = messageDescriptorMap({
  media: {
    id: 'storageSettings.mediaDescription',
    defaultMessage: 'Images and files from chats. Encrypted ones stay encrypted.',
  },
  notificationAvatars: {
    id: 'storageSettings.notificationAvatarsDescription',
    defaultMessage: 'Profile pictures shown on notifications.',
  },
  webCache: {
    id: 'storageSettings.webCacheDescription',
    defaultMessage: 'Pictures and pages the app loaded recently, including profile pictures.',
  },
  callRecordings: {
    id: 'storageSettings.callRecordingsDescription',
    defaultMessage: 'Recordings that were never saved, for example after a crash.',
  },
  legacy: {
    id: 'storageSettings.legacyDescription',
    defaultMessage: 'Storage an earlier version of OSTREL left behind.',
  },
});

const PART_NAMES = new Map(
  Object.entries(
    messageDescriptorMap({
      localStorage: { id: 'storageSettings.part.localStorage', defaultMessage: 'Settings on this device' },
      t2seal: { id: 'storageSettings.part.seals', defaultMessage: 'Message signatures' },
      'folded:t2-timeline-snap': {
        id: 'storageSettings.part.channelSnapshots',
        defaultMessage: 'Channel snapshots',
      },
      'folded:dm17-thread-snap': {
        id: 'storageSettings.part.dmSnapshots',
        defaultMessage: 'Direct message snapshots',
      },
      'folded:tavrine2-fold': {
        id: 'storageSettings.part.communityState',
        defaultMessage: 'Community roles and channels',
      },
      decrypt: { id: 'storageSettings.part.decrypted', defaultMessage: 'Decrypted message cache' },
      'verified-ids': { id: 'storageSettings.part.verified', defaultMessage: 'Checked signatures' },
      'plane-seen-wraps': { id: 'storageSettings.part.communitySync', defaultMessage: 'Community sync progress' },
      t2gkmemo: { id: 'storageSettings.part.communityKeys', defaultMessage: 'Community key cache' },
    }),
  ),
);

const ICONS: Readonly<Record<CacheId | DataId, ReactNode>> = {
  media: <Images />,
  notificationAvatars: <BellRing />,
  webCache: <Globe />,
  callRecordings: <Disc />,
  legacy: <Archive />,
  dms: <Mail />,
  communities: <MessagesSquare />,
  servers: <Server />,
  profiles: <Users />,
  otherData: <Sparkles />,
  settings: <SlidersVertical />,
};

const UNMEASURED: StorageUsage = {
  caches: [{ id: 'media', clearable: true }],
  data: (['dms', 'communities', 'servers', 'profiles', 'settings'] as const).map((id) => ({ id })),
};

export function StorageSettings() {
  const { formatMessage } = useAppIntl();
  const formatBytes = useFormatBytes();
  // Measuring takes a while, and the search only needs the labels.
  const isSearch = useContext(SettingsSearchContext);
  const { data: measured } = useQuery({
    queryKey: STORAGE_USAGE_KEY,
    queryFn: storageUsage,
    enabled: !isSearch,
    networkMode: 'always',
    staleTime: 0,
    gcTime: 0,
  });
  const usage = measured ?? (isSearch ? UNMEASURED : undefined);
  const loading = <SettingsRow label={formatMessage(COMMON_MESSAGES.loading)} />;
  return (
    <>
      <SettingsSection
        id="storage"
        footer={usage?.quotaBytes ? formatMessage(MESSAGES.quota, { quota: formatBytes(usage.quotaBytes) }) : undefined}
      >
        <SettingsRow
          icon={<HardDrive />}
          tone="primary"
          label={formatMessage(MESSAGES.total)}
          value={measured ? formatBytes(measured.totalBytes) : '…'}
        />
      </SettingsSection>
      <SettingsSection
        id="storage-caches"
        title={formatMessage(MESSAGES.cachesTitle)}
        footer={formatMessage(MESSAGES.cachesFooter)}
      >
        {usage?.caches.map((row) => <CacheRow key={row.id} row={row} />) ?? loading}
      </SettingsSection>
      <SettingsSection
        id="storage-data"
        title={formatMessage(MESSAGES.dataTitle)}
        footer={formatMessage(MESSAGES.dataFooter)}
      >
        {usage?.data.map((row) => <DataRow key={row.id} row={row} />) ?? loading}
      </SettingsSection>
    </>
  );
}

function useFormatBytes(): (bytes: number | undefined) => string {
  const { formatNumber } = useAppIntl();
  return (bytes) => (bytes === undefined ? '—' : formatStorageBytes(formatNumber, bytes));
}

function CacheRow({ row: { id, bytes, clearable } }: { readonly row: CacheUsage }) {
  const { formatMessage } = useAppIntl();
  const formatBytes = useFormatBytes();
  const queryClient = useQueryClient();
  const [step, setStep] = useState<'asking' | 'clearing'>();
  const name = formatMessage(NAMES[id]);
  const clear = async () => {
    setStep('clearing');
    try {
      await clearStorageCache(id);
      toast({ title: formatMessage(MESSAGES.cleared) });
    } catch {
      toast({ variant: 'destructive', title: formatMessage(MESSAGES.clearFailed) });
    }
    await queryClient.invalidateQueries({ queryKey: STORAGE_USAGE_KEY });
    setStep(undefined);
  };
  return (
    <SettingsRow
      icon={ICONS[id]}
      label={name}
      description={formatMessage(CACHE_DESCRIPTIONS[id])}
      value={<span className="num">{formatBytes(bytes)}</span>}
    >
      <Button
        size="small"
        aria-label={formatMessage(MESSAGES.clearNamed, { name })}
        disabled={!clearable}
        busy={step === 'clearing'}
        onClick={() => (id === 'callRecordings' ? setStep('asking') : void clear())}
      >
        {formatMessage(MESSAGES.clear)}
      </Button>
      {step === 'asking' && (
        <ConfirmDialog
          tone="destructive"
          icon={<Disc />}
          title={formatMessage(MESSAGES.confirmRecordingsTitle)}
          description={formatMessage(MESSAGES.confirmRecordingsDescription)}
          confirmLabel={formatMessage(COMMON_MESSAGES.delete)}
          onCancel={() => setStep(undefined)}
          onConfirm={() => void clear()}
        />
      )}
    </SettingsRow>
  );
}

function DataRow({ row: { id, count, bytes, parts } }: { readonly row: DataUsage }) {
  const { formatMessage } = useAppIntl();
  const formatBytes = useFormatBytes();
  const [isOpen, setIsOpen] = useState(false);
  const canOpen = parts !== undefined;
  return (
    <div className="divide-y divide-line">
      <SettingsRow
        icon={ICONS[id]}
        label={formatMessage(NAMES[id])}
        description={count !== undefined && formatMessage(MESSAGES.events, { count })}
        value={<span className="num">{formatBytes(bytes)}</span>}
        {...(canOpen && { onClick: () => setIsOpen(!isOpen), expanded: isOpen })}
      >
        {canOpen && (
          <ChevronDown
            aria-hidden
            className={cn('size-3.5 stroke-2 text-muted-foreground transition-transform', isOpen && 'rotate-180')}
          />
        )}
      </SettingsRow>
      {isOpen && parts?.map((part) => <PartRow key={part.id} part={part} />)}
    </div>
  );
}

function PartRow({ part: { id, bytes, entries } }: { readonly part: DataPart }) {
  const { formatMessage } = useAppIntl();
  const formatBytes = useFormatBytes();
  const name = PART_NAMES.get(id);
  return (
    <SettingsRow
      className="ps-15"
      label={name ? formatMessage(name) : <code className="font-mono text-sm font-normal">{id}</code>}
      description={entries !== undefined && formatMessage(MESSAGES.events, { count: entries })}
      value={<span className="num">{formatBytes(bytes)}</span>}
    />
  );
}
