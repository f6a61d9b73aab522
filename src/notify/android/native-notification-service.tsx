import { useQuery } from '@tanstack/react-query';
import { useEffect, useSyncExternalStore } from 'react';
import { RELAY_SETTINGS, selfStateRelays } from '#src/core/config/account-relays.ts';
import { NOTIFICATION_CONFIG_KEYS } from '#src/core/config/app-config.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { useCommunityMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { baseLanguage } from '#src/i18n/languages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useUserGroupList } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { onBeforeAccountExit } from '#src/accounts/login/account-exit.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { selfDocDescriptors } from '#src/accounts/settings/keys/settings-keyring.ts';
import { useSettingsKeys } from '#src/accounts/settings/keys/use-settings-keys.ts';
import { selfStateDTags } from '#src/accounts/settings/live/self-state.ts';
import { GIT_REPOSITORY_KIND, GIT_ROOT_KINDS } from '#src/core/nostr/git-kinds.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { StartedConversationsProvider } from '#src/dm/index/started-conversations-provider.tsx';
import { useNotificationConfig } from '../config/use-notification-config.ts';
import { answerNativeAuth } from './answer-auth.ts';
import { buildNativeConfig } from './build-native-config.ts';
import { attachedRepositories, type AttachedRepository, nativeGitSub } from './git-subs.ts';
import { getNativeEnablement, onNativeEnablementChange, watchNativePermission } from './native-enablement.ts';
import { getNativeHealth, onNativeHealthChange, watchNativeHealth } from './native-health.ts';
import { useNativeSigner } from './native-signer.ts';
import {
  decideNativeConfigAction,
  disableNativeNotifications,
  sendNativeConfig,
  stoppedConfig,
} from './send-native-config.ts';

/** The announcements and newest tickets of the repositories attached to channels. */
const gitAnnouncementsKey = (addresses: readonly string[]) =>
  ['native-notifications', 'git-announcements', addresses.join('|')] as const;

const ANNOUNCEMENTS_STALE_MS = 30_000;
const MAX_ANNOUNCEMENTS = 1_000;
/** Only the newest, because the service queries relays for comments on each of them. */
const MAX_TICKETS = 500;
const NONE: readonly Rumor[] = [];

/** Keeps the configuration of the Android app's service up to date. Other platforms have no such service. */
export function NativeNotificationService() {
  const { user } = useCurrentUser();
  return (
    user &&
    isAndroid() && (
      <StartedConversationsProvider>
        <ServiceSync user={user} />
      </StartedConversationsProvider>
    )
  );
}

function ServiceSync({ user }: { readonly user: SignedInUser }) {
  const { pubkey: self, signer: accountSigner } = user;
  const settings = useSettings([...RELAY_SETTINGS, ...NOTIFICATION_CONFIG_KEYS]);
  const config = useNotificationConfig(settings.pushPrefs);
  const { data: groupList } = useUserGroupList();
  const { keys } = useSettingsKeys();
  const mediaPolicy = useCommunityMediaPolicy();
  const { locale } = useAppIntl();
  const signer = useNativeSigner();
  const repositories = attachedRepositories(config.tavrine);
  const announcements = useAnnouncements(repositories);
  const enablement = useSyncExternalStore(onNativeEnablementChange, getNativeEnablement);
  const health = useSyncExternalStore(onNativeHealthChange, getNativeHealth);

  const groupRelays = normalizeRelayList([
    ...(groupList?.groups.map(({ relay }) => relay) ?? []),
    ...(groupList?.servers ?? []),
  ]).toSorted();
  const selfRelays = selfStateRelays(settings, self).toSorted();
  const gitReady = repositories.length === 0 || announcements !== undefined;
  const running = buildNativeConfig({
    self,
    locale: baseLanguage(locale),
    config,
    settings,
    groupRelays,
    selfRelays,
    selfDTags: selfStateDTags(),
    selfDocs: selfDocDescriptors(keys.keyring),
    signer: signer ?? undefined,
    gitSubs: repositories.map((repository) => nativeGitSub(repository, announcements ?? NONE)),
    gitReady,
    mediaPolicy,
  });
  const { planes } = config;
  const action = decideNativeConfigAction({
    loggedOut: false,
    // Without its signer, the service would have to be configured twice.
    enablement: signer === undefined ? 'unknown' : enablement,
    allReady: planes.groups && config.dmConfigReady && config.dmRelaysReady && planes.tavrine && gitReady,
    nothingToWatch: [groupRelays, config.tavrine, config.dmRelays, selfRelays].every((watched) => watched.length === 0),
    persistedConfigEnabled: health?.configEnabled,
  });
  const hasLostConfig =
    health !== undefined &&
    (!health.configEnabled || !health.serviceRunning || health.loadedConfigRevision !== health.configRevision);
  // Depends on `health` too, because each new state may show that the service needs its configuration again.
  useEffect(() => {
    if (action === 'preserve') return;
    const isRunning = action === 'configure';
    sendNativeConfig(isRunning ? running : stoppedConfig(), isRunning && hasLostConfig).catch((error: unknown) =>
      console.warn('[native-notif] configure failed:', error),
    );
  }, [action, running, hasLostConfig, health]);

  const relays = [...groupRelays, ...config.dmRelays, ...config.tavrine.flatMap((sub) => sub.relays)];
  const allowed = [...new Set(relays)].toSorted().join(' ');
  useEffect(() => answerNativeAuth(accountSigner, new Set(allowed.split(' '))), [accountSigner, allowed]);
  useEffect(() => watchNativePermission(), []);
  useEffect(() => watchNativeHealth(), []);
  useEffect(() => onBeforeAccountExit(disableNativeNotifications), []);
  return null;
}

/** As stored on the device; undefined until loaded. */
function useAnnouncements(repositories: readonly AttachedRepository[]): readonly Rumor[] | undefined {
  const eventStore = useEventStore();
  const { data } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: gitAnnouncementsKey(repositories.map(({ address }) => address.coordinate)),
    queryFn: async () => {
      const identifiers = [...new Set(repositories.map(({ address }) => address.identifier))];
      const coordinates = repositories.map(({ address }) => address.coordinate);
      return (await eventStore).query([
        { kinds: [GIT_REPOSITORY_KIND], '#d': identifiers, limit: MAX_ANNOUNCEMENTS },
        { kinds: GIT_ROOT_KINDS, '#a': coordinates, limit: MAX_TICKETS },
      ]);
    },
    enabled: repositories.length > 0,
    staleTime: ANNOUNCEMENTS_STALE_MS,
  });
  return data;
}
