import type { NotifLevel } from '#src/core/config/app-config.ts';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import type { ChannelId, CommunityId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { GitAttachment } from '#src/community/protocol/rules/channel-git.ts';
import type { MentionableRole } from '#src/community/protocol/rules/role-mentions.ts';
import type { LeveledGroup, PushWatch } from '../push/watches/types.ts';

/** An address at which a channel's messages arrive, with the key that opens them. */
export interface NotificationStream {
  readonly pk: Pubkey;
  /** Hex, like `pk`. */
  readonly convKey: string;
  /** Decimal texts, since JSON has no numbers of that size. */
  readonly epoch: string;
  /** At the address of certified writers: which of their spells it belongs to. */
  readonly wepoch?: string;
}

/**
 * What a program that is not on the screen has to know of one address of a channel: where to listen, how to open what
 * comes, and whose messages count. The order of the members is that of the stored JSON.
 */
export interface CommunityNotificationSub {
  readonly relays: readonly RelayUrl[];
  readonly communityId: CommunityId;
  readonly communityName: string;
  readonly channelId: ChannelId;
  readonly channelName: string;
  readonly streams: readonly NotificationStream[];
  readonly banned: readonly Pubkey[];
  /** Whose "@everyone" counts, unless anyone's does. */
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
  /** Of what is meant for the person, only replies and reactions. */
  readonly answersOnly?: true;
  readonly muted: boolean;
}

/** By conversation key. */
export type DmLevels = Readonly<Record<string, NotifLevel>>;

/** All that notifies an account whose program is closed. */
export interface NotificationConfig {
  /** What the push service has to watch; empty until the account's notification settings are known. */
  readonly specs: readonly PushWatch[];
  readonly tavrine: readonly LeveledCommunitySub[];
  /** The communities that the account has left. */
  readonly leftCommunities: readonly string[];
  /** On relays, without those that are muted. */
  readonly groups: readonly LeveledGroup[];
  /** Where private messages arrive; none when the account has switched them off. */
  readonly dmRelays: readonly RelayUrl[];
  readonly dmRelaysReady: boolean;
  /** Whose old-style messages are listened for. */
  readonly dmFollows: readonly string[];
  /** Whose messages are no requests: these, and the members of the account's communities. */
  readonly dmKnownPeers: readonly string[];
  readonly dmKnownConversationKeys: readonly string[];
  readonly dmMutedPeers: readonly string[];
  readonly dmLevels: DmLevels;

  /** The account's own settings hold, not the defaults of a device that has just been signed in. */
  readonly notificationSettingsReady: boolean;
  /** Enough is known of private messages, or of communities, to judge by. */
  readonly dmConfigReady: boolean;
  readonly tavrineConfigReady: boolean;
  readonly configReady: boolean;
  /** The part of the watch list is complete: what it lacks is gone, and not only on its way. */
  readonly planes: PushPlanes;
  readonly watchSetReady: boolean;
}

export interface PushPlanes {
  readonly groups: boolean;
  readonly dm: boolean;
  readonly tavrine: boolean;
}
