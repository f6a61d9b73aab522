import { useMutation } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useMetadataSettingsDoc } from '#src/accounts/settings/documents/use-settings-doc.ts';
import { useSettingsKeys } from '#src/accounts/settings/keys/use-settings-keys.ts';
import { publishedWriteRelays } from '#src/core/config/account-relays.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { SettingSwitchRow } from '#src/shell/ui/settings/switch-row.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useSetupAction } from './use-setup-access.ts';

const loadSync = lazyModule('elsewhere', () => import('./sync-now.ts'));

const MESSAGES = messageDescriptorMap({
  title: { id: 'syncSettings.title', defaultMessage: 'Sync' },
  noRelayListFooter: {
    id: 'syncSettings.noRelayListFooter',
    defaultMessage: 'Publish a relay list under Relays › Home to sync across devices.',
  },
  noRelayListInfo: {
    id: 'syncSettings.noRelayListInfo',
    defaultMessage:
      'Publishing a relay list lets OSTREL copy your lists, settings and communities to your other devices. Device, audio and wallet settings always stay on this device.',
  },
  localInfo: {
    id: 'syncSettings.localInfo',
    defaultMessage: 'Device, audio and wallet settings always stay on this device.',
  },
  automatic: { id: 'syncSettings.automatic', defaultMessage: 'Automatic settings sync' },
  automaticDescription: {
    id: 'syncSettings.automaticDescription',
    defaultMessage: 'Keep settings and your DM list the same everywhere.',
  },
  automaticInfo: {
    id: 'syncSettings.automaticInfo',
    defaultMessage:
      'Keeps private settings and your DM list the same on your other devices. This switch applies to this device only.',
  },
});

const SETUP = messageDescriptorMap({
  setUp: { id: 'syncSettings.setUp', defaultMessage: 'Set up synchronization' },
  unconfiguredStatus: { id: 'syncSettings.unconfiguredStatus', defaultMessage: 'Copy your setup to your relays.' },
  unconfiguredInfo: {
    id: 'syncSettings.unconfiguredInfo',
    defaultMessage: 'Copies your lists, settings and communities to the relays in your published (NIP-65) relay list.',
  },
  synchronize: { id: 'syncSettings.synchronize', defaultMessage: 'Synchronize setup' },
  automaticStatus: { id: 'syncSettings.automaticStatus', defaultMessage: 'Your setup syncs automatically.' },
  automaticInfoDetail: {
    id: 'syncSettings.automaticInfoDetail',
    defaultMessage: 'Sync now pushes your setup to every relay again. Pull latest reads it back.',
  },
  manualStatus: { id: 'syncSettings.manualStatus', defaultMessage: 'Private settings wait for Sync now.' },
  manualInfo: {
    id: 'syncSettings.manualInfo',
    defaultMessage: 'Communities and servers sync on their own; private settings are sent only when you tap Sync now.',
  },
  pull: { id: 'syncSettings.pullLatest', defaultMessage: 'Pull latest' },
  pulling: { id: 'syncSettings.pulling', defaultMessage: 'Pulling…' },
  syncNow: { id: 'syncSettings.syncNow', defaultMessage: 'Sync now' },
  startSync: { id: 'syncSettings.startSync', defaultMessage: 'Start sync' },
  synchronizing: { id: 'syncSettings.synchronizing', defaultMessage: 'Synchronizing…' },
});

const NOT_LOGGED_IN = messageDescriptorMap({
  pull: { id: 'usePullPortableSetup.notLoggedIn', defaultMessage: 'Not logged in' },
  publish: { id: 'usePublishPortableSetup.notLoggedIn', defaultMessage: 'Not logged in' },
});

const OUTCOMES = messageDescriptorMap({
  refreshed: { id: 'syncSettings.refreshed', defaultMessage: 'Setup refreshed' },
  refreshedDescription: {
    id: 'syncSettings.refreshedDescription',
    defaultMessage:
      '{records, plural, one {# signed record was} other {# signed records were}} read from {sources, plural, one {# account relay} other {# account relays}}.',
  },
  refreshedDescriptionVoice: {
    id: 'syncSettings.refreshedDescriptionVoice',
    defaultMessage:
      '{records, plural, one {# signed record was} other {# signed records were}} read from {sources, plural, one {# account relay} other {# account relays}}, including your voice server.',
  },
  refreshFailed: { id: 'syncSettings.refreshFailed', defaultMessage: 'Setup could not be refreshed' },
  synchronized: { id: 'syncSettings.synchronized', defaultMessage: 'Setup synchronized' },
  synchronizedDescription: {
    id: 'syncSettings.synchronizedDescription',
    defaultMessage:
      '{records, plural, one {# signed record is} other {# signed records are}} available on {destinations, plural, one {# account relay} other {# account relays}}.',
  },
  partial: { id: 'syncSettings.partial', defaultMessage: 'Setup partially synchronized' },
  partialDescription: {
    id: 'syncSettings.partialDescription',
    defaultMessage:
      '{records, plural, one {# signed record was} other {# signed records were}} sent to {destinations, plural, one {# account relay} other {# account relays}}; {details}. Retry once every account relay is reachable.',
  },
  rejectedDeliveries: {
    id: 'syncSettings.rejectedDeliveries',
    defaultMessage: '{count, plural, one {# delivery was} other {# deliveries were}} rejected',
  },
  publishFailed: { id: 'syncSettings.publishFailed', defaultMessage: 'Setup was not fully synchronized' },
  pleaseTryAgain: { id: 'syncSettings.pleaseTryAgain', defaultMessage: 'Please try again.' },
});

/** Whether the account's settings are synchronised, and actions to do it manually. */
export function SyncSettings() {
  const { formatMessage } = useAppIntl();
  const config = useSettings(['relayMetadata']);
  const pubkey = useCurrentUser().user?.pubkey;
  const hasRelayList = publishedWriteRelays(config, pubkey).length > 0;
  return (
    <SettingsSection
      id="sync"
      title={formatMessage(MESSAGES.title)}
      info={formatMessage(hasRelayList ? MESSAGES.localInfo : MESSAGES.noRelayListInfo)}
      footer={!hasRelayList && formatMessage(MESSAGES.noRelayListFooter)}
    >
      <SettingSwitchRow
        setting="automaticSettingsSync"
        label={formatMessage(MESSAGES.automatic)}
        description={formatMessage(MESSAGES.automaticDescription)}
        info={formatMessage(MESSAGES.automaticInfo)}
      />
      {hasRelayList && <SetupRow />}
    </SettingsSection>
  );
}

function SetupRow() {
  const { formatMessage } = useAppIntl();
  const { automaticSettingsSync: isAutomatic } = useSettings(['automaticSettingsSync']);
  const { doc, hasNip44Support, isLoading } = useMetadataSettingsDoc();
  const { pull, publish } = useSetupMutations();
  const isConfigured = hasNip44Support && doc !== undefined;
  const [status, info] = !isConfigured
    ? [SETUP.unconfiguredStatus, SETUP.unconfiguredInfo]
    : isAutomatic
      ? [SETUP.automaticStatus, SETUP.automaticInfoDetail]
      : [SETUP.manualStatus, SETUP.manualInfo];
  return (
    <SettingsRow
      stack
      label={formatMessage(isConfigured ? SETUP.synchronize : SETUP.setUp)}
      description={formatMessage(status)}
      info={formatMessage(info)}
    >
      <Button busy={pull.isPending} disabled={publish.isPending} onClick={() => pull.mutate()}>
        {formatMessage(pull.isPending ? SETUP.pulling : SETUP.pull)}
      </Button>
      <Button
        variant="primary"
        busy={publish.isPending}
        disabled={isLoading || pull.isPending}
        onClick={() => publish.mutate()}
      >
        {formatMessage(publish.isPending ? SETUP.synchronizing : isConfigured ? SETUP.syncNow : SETUP.startSync)}
      </Button>
    </SettingsRow>
  );
}

function useSetupMutations() {
  const { formatMessage } = useAppIntl();
  const actPull = useSetupAction(NOT_LOGGED_IN.pull);
  const actPublish = useSetupAction(NOT_LOGGED_IN.publish);
  const { ensure } = useSettingsKeys();
  const showFailure = (title: keyof typeof OUTCOMES) => (error: Error) =>
    toast({
      variant: 'destructive',
      title: formatMessage(OUTCOMES[title]),
      description: error.message || formatMessage(OUTCOMES.pleaseTryAgain),
    });
  const pull = useMutation({
    mutationFn: () => actPull(async (access) => (await import('./pull-latest.ts')).pullLatest(access)),
    onSuccess: ({ records, sources, voiceServer }) =>
      toast({
        title: formatMessage(OUTCOMES.refreshed),
        description: formatMessage(voiceServer ? OUTCOMES.refreshedDescriptionVoice : OUTCOMES.refreshedDescription, {
          records,
          sources,
        }),
      }),
    onError: showFailure('refreshFailed'),
  });
  const publish = useMutation({
    mutationFn: () =>
      actPublish(async (access) => {
        const { syncNow } = await loadSync();
        return syncNow({ ...access, keys: await ensure(true) });
      }),
    onSuccess: ({ rejectedDeliveries: count, ...report }) => {
      const details = formatMessage(OUTCOMES.rejectedDeliveries, { count });
      toast(
        count > 0
          ? {
              variant: 'destructive',
              title: formatMessage(OUTCOMES.partial),
              description: formatMessage(OUTCOMES.partialDescription, { ...report, details }),
            }
          : {
              title: formatMessage(OUTCOMES.synchronized),
              description: formatMessage(OUTCOMES.synchronizedDescription, { ...report }),
            },
      );
    },
    onError: showFailure('publishFailed'),
  });
  return { pull, publish };
}
