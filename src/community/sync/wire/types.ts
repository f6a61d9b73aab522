import type { ChannelId, CommunityId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { MentionableRole } from '#src/community/protocol/rules/role-mentions.ts';
import type { CommunityChannel, StreamKey } from '#src/community/protocol/types.ts';

/** Who must not be heard in a channel. A list that is absent limits nobody. */
export interface ChannelSilence {
  /** Members who may not write where all others may. */
  readonly sendDenied?: ReadonlySet<Pubkey>;
  /** Who may write in a restricted channel at the address that all its readers know. */
  readonly postAuthors?: ReadonlySet<Pubkey>;
  /** Who may write there at the addresses that only writers have. */
  readonly writerAuthors?: ReadonlySet<Pubkey>;
  /** Unix seconds. */
  readonly timeouts?: readonly { readonly pk: Pubkey; readonly fromSecs: number; readonly until: number }[];
}

/** A channel that is followed live, with what decides whether its messages may notify. */
export interface WireChannelInput extends ChannelSilence {
  readonly relays: readonly RelayUrl[];
  readonly channel: CommunityChannel;
  readonly communityIdHex: CommunityId;
  readonly banned: ReadonlySet<Pubkey>;
  /** The account's own roles. */
  readonly roleMentions?: readonly MentionableRole[];
  /** Who may mention everyone, and with that every role. */
  readonly mentionEveryoneAuthors: ReadonlySet<Pubkey>;
  /** All members may. */
  readonly mentionEveryoneAnyone?: true;
  readonly nicknames?: Readonly<Record<Pubkey, string>>;
}

/** A community's control entries, its guestbook, its new keys or what members keep together, as far as this member's keys lead to them. */
export interface WirePlaneInput {
  readonly plane: 'control' | 'guestbook' | 'rekey' | 'appData';
  readonly relays: readonly RelayUrl[];
  readonly communityIdHex: CommunityId;
  readonly groups: readonly StreamKey[];
  /** The community was founded anew at least once. */
  readonly refounded: boolean;
}

export interface FollowedStreams {
  readonly channels: readonly WireChannelInput[];
  readonly planes: readonly WirePlaneInput[];
}

/** What the account's settings and read positions say of the rooms of its communities. */
export interface RoomMarks {
  /** Until when a channel has been read, in unix seconds; 0 for one that has not been. */
  readonly readUntil: (channelId: ChannelId) => number;
  readonly notifies: (communityId: CommunityId, channelId: ChannelId) => boolean;
  readonly isMuted: (communityId: CommunityId, channelId: ChannelId) => boolean;
  /** Whether only titled posts of the channel count, not the answers to them. */
  readonly isForum: (channel: CommunityChannel) => boolean;
}
