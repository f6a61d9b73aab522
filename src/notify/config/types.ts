import type { NotifLevel } from '#src/core/config/app-config.ts';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import type { ChannelId, CommunityId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { GitAttachment } from '#src/community/protocol/rules/channel-git.ts';
import type { MentionableRole } from '#src/community/protocol/rules/role-mentions.ts';
import type { LeveledGroup, PushWatch } from '../push/watches/types.ts';

/** An address at which a channel's messages arrive, with the key to decrypt them. */
export interface NotificationStream {
  readonly pk: Pubkey;
  /** Hex, like `pk`. */
  readonly convKey: string;
  /** As a decimal string, because JSON numbers aren't large enough. */
  readonly epoch: string;
  /** At the address of certified writers: the `writerEpoch`. */
  readonly wepoch?: string;
}

/**
 * What is needed to notify about one address of a channel while the page is closed: where to listen, how to decrypt,
 * and whose messages count. The order of the members is that of the stored JSON.
 */
export interface CommunityNotificationSub {
  readonly relays: readonly RelayUrl[];
  readonly communityId: CommunityId;
  readonly communityName: string;
  readonly channelId: ChannelId;
  readonly channelName: string;
  readonly streams: readonly NotificationStream[];
  readonly banned: readonly Pubkey[];
  /** Members whose "@everyone" counts, unless `mentionEveryoneAnyone` is set. */
  readonly mentionEveryoneAuthors: readonly Pubkey[];
  readonly mentionEveryoneAnyone?: true;
  readonly roleMentions?: readonly MentionableRole[];
  readonly roleMentionAuthors?: readonly Pubkey[];
  readonly clockOffsetMs?: number;
  readonly sendDenied?: readonly Pubkey[];
  readonly postAuthors?: readonly Pubkey[];
  /** Unix seconds. */
  readonly timeouts?: readonly MemberTimeoutSpan[];
  readonly nicknames?: Readonly<Record<string, string>>;
  readonly joinedAtMs?: number;
  readonly communityImage?: EncryptedImageRef;
  readonly timerSecs: number;
  readonly gitAttachments: readonly GitAttachment[];
}

export interface MemberTimeoutSpan {
  readonly pk: Pubkey;
  readonly fromSecs: number;
  readonly until: number;
}

export interface LeveledCommunitySub extends CommunityNotificationSub {
  readonly mentionOnly: boolean;
  /** Of messages addressed to this user, only replies and reactions notify. */
  readonly answersOnly?: true;
  readonly muted: boolean;
}

/** By conversation key. */
export type DmLevels = Readonly<Record<string, NotifLevel>>;

/** Everything needed to notify an account while the app is closed. */
export interface NotificationConfig {
  /** What the push service must watch; empty until the account's notification settings are known. */
  readonly specs: readonly PushWatch[];
  readonly tavrine: readonly LeveledCommunitySub[];
  /** The communities that the account has left. */
  readonly leftCommunities: readonly string[];
  /** Relay groups, without muted ones. */
  readonly groups: readonly LeveledGroup[];
  /** The relays with private messages; empty when the account has disabled them. */
  readonly dmRelays: readonly RelayUrl[];
  readonly dmRelaysReady: boolean;
  /** The users whose NIP-04 messages are watched. */
  readonly dmFollows: readonly string[];
  /** Users whose messages don't count as requests, including the members of the account's communities. */
  readonly dmKnownPeers: readonly string[];
  readonly dmKnownConversationKeys: readonly string[];
  readonly dmMutedPeers: readonly string[];
  readonly dmLevels: DmLevels;

  /** The account's own settings are known, so that the defaults of a newly signed-in device no longer apply. */
  readonly notificationSettingsReady: boolean;
  /** Enough is known about private messages, or about communities, to apply their rules. */
  readonly dmConfigReady: boolean;
  readonly tavrineConfigReady: boolean;
  readonly configReady: boolean;
  /**
   * Whether each part of the watch list is complete. What is missing then is really gone and not just still loading.
   */
  readonly planes: PushPlanes;
  readonly watchSetReady: boolean;
}

export interface PushPlanes {
  readonly groups: boolean;
  readonly dm: boolean;
  readonly tavrine: boolean;
}
