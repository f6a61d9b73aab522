import type { NotifLevel, PushPrefs } from '#src/core/config/app-config.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { MediaPolicy } from '#src/core/media/media-policy.ts';
import type { SelfDocDescriptor } from '#src/accounts/settings/keys/settings-keyring.ts';
import type { CommunityNotificationSub, DmLevels } from '../config/types.ts';

/** How the service logs in to relays and decrypts private messages. */
export type NativeSignerConfig =
  | { readonly type: 'key'; readonly sk: string }
  | { readonly type: 'nip46'; readonly clientSk: string; readonly bunkerPk: string; readonly relays: readonly string[] }
  | { readonly type: 'amber'; readonly packageName: string };

export interface StoppedNativeConfig {
  readonly enabled: false;
  readonly locale: string;
}

/**
 * Parts that aren't ready are still unknown, and the service keeps what it had. Don't change the order of the members.
 */
export interface RunningNativeConfig {
  readonly enabled: true;
  /** A language without its region. */
  readonly locale: string;
  readonly userPubkey: Pubkey;
  readonly groupPlaneReady: boolean;
  readonly dmRelayPlaneReady: boolean;
  readonly dmRosterPlaneReady: boolean;
  readonly tavrinePlaneReady: boolean;
  readonly gitPlaneReady: boolean;
  readonly policyPlaneReady: boolean;
  readonly tavrineLeftCommunities: readonly string[];
  readonly dmRelays: readonly RelayUrl[];
  readonly dmFollows: readonly string[];
  readonly dmKnownPeers: readonly string[];
  readonly dmKnownConversations: readonly string[];
  readonly dmMutedPeers: readonly string[];
  readonly selfRelays: readonly RelayUrl[];
  readonly selfDTags: readonly string[];
  readonly selfDocs: readonly SelfDocDescriptor[];
  readonly signer?: NativeSignerConfig;

  // Only included once the account's own notification settings are known.
  readonly relayUrls?: readonly RelayUrl[];
  readonly groupIds?: readonly string[];
  readonly groupSubs?: readonly { readonly relay: RelayUrl; readonly id: string; readonly mentionOnly: boolean }[];
  readonly mentionOnlyGroupIds?: readonly string[];
  readonly prefs?: Omit<PushPrefs, 'dmRequests'>;
  readonly tavrineSubs?: readonly (CommunityNotificationSub & { readonly mentionOnly: boolean })[];
  readonly tavrineLevels?: NativeLevels;
  readonly dmLevels?: DmLevels;
  readonly dmRequests?: PushPrefs['dmRequests'];
  readonly gitSubs?: readonly NativeGitSub[];
  readonly mediaPolicy?: MediaPolicy;
}

export type NativeNotificationConfig = StoppedNativeConfig | RunningNativeConfig;

export interface NativeLevels {
  readonly default: NotifLevel;
  /** By community id. */
  readonly communities: Readonly<Record<string, NotifLevel>>;
  /** By "<community id>:<channel id>". */
  readonly channels: Readonly<Record<string, NotifLevel>>;
}

/** A git repository that is attached to a channel. */
export interface NativeGitSub {
  readonly address: string;
  readonly relays: readonly RelayUrl[];
  readonly owner: string;
  readonly maintainers: readonly string[];
  readonly attachments: readonly {
    readonly communityId: string;
    readonly channelId: string;
    /** Unix seconds. */
    readonly attachedAt: number;
    readonly detachedAt?: number;
  }[];
  readonly ticketRoots: readonly { readonly id: string; readonly author: string; readonly kind: number }[];
}
