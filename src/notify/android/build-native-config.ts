import type { AppConfig } from '#src/core/config/app-config.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { MediaPolicy } from '#src/core/media/media-policy.ts';
import type { SelfDocDescriptor } from '#src/accounts/settings/keys/settings-keyring.ts';
import type { NotificationConfig } from '../config/types.ts';
import { nativeLevels } from './native-levels.ts';
import type { NativeGitSub, NativeSignerConfig, RunningNativeConfig } from './types.ts';

export interface NativeConfigInput {
  readonly self: Pubkey;
  readonly locale: string;
  readonly config: NotificationConfig;
  readonly settings: Pick<AppConfig, 'mutedChannels' | 'mutedCommunities' | 'notifLevels' | 'pushPrefs'>;
  /** The relays of the account's groups, sorted. */
  readonly groupRelays: readonly RelayUrl[];
  readonly selfRelays: readonly RelayUrl[];
  readonly selfDTags: readonly string[];
  readonly selfDocs: readonly SelfDocDescriptor[];
  readonly signer: NativeSignerConfig | undefined;
  readonly gitSubs: readonly NativeGitSub[];
  readonly gitReady: boolean;
  readonly mediaPolicy: MediaPolicy;
}

export function buildNativeConfig(input: NativeConfigInput): RunningNativeConfig {
  const { config, groupRelays, settings, signer } = input;
  const { groups, planes, notificationSettingsReady } = config;
  const { dmRequests, directMessages, mentions, reactions, replies, allGroupMessages } = settings.pushPrefs;
  const idsOf = (chosen: typeof groups) => [...new Set(chosen.map(({ groupId }) => groupId))].toSorted();
  return {
    enabled: true,
    locale: input.locale,
    userPubkey: input.self,
    groupPlaneReady: planes.groups,
    dmRelayPlaneReady: config.dmRelaysReady,
    dmRosterPlaneReady: config.dmConfigReady,
    tavrinePlaneReady: planes.tavrine,
    gitPlaneReady: planes.tavrine && input.gitReady,
    policyPlaneReady: notificationSettingsReady,
    tavrineLeftCommunities: config.leftCommunities,
    dmRelays: config.dmRelays,
    dmFollows: config.dmFollows,
    dmKnownPeers: config.dmKnownPeers,
    dmKnownConversations: config.dmKnownConversationKeys,
    dmMutedPeers: config.dmMutedPeers,
    selfRelays: input.selfRelays,
    selfDTags: input.selfDTags,
    selfDocs: input.selfDocs,
    ...(signer && { signer }),
    ...(notificationSettingsReady && {
      relayUrls: groupRelays,
      groupIds: idsOf(groups),
      groupSubs: groups.map(({ groupId, level, relay }) => ({ relay, id: groupId, mentionOnly: level !== 'all' })),
      mentionOnlyGroupIds: idsOf(groups.filter(({ level }) => level !== 'all')),
      prefs: { mentions, reactions, replies, directMessages, allGroupMessages },
      tavrineSubs: config.tavrine.flatMap(({ muted, ...sub }) => (muted ? [] : sub)),
      tavrineLevels: nativeLevels(settings),
      dmLevels: config.dmLevels,
      dmRequests,
      gitSubs: input.gitSubs,
      mediaPolicy: input.mediaPolicy,
    }),
  };
}
