import type { ChannelId, CommunityId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { MentionableRole } from '#src/community/protocol/rules/role-mentions.ts';
import type { Timeouts } from '#src/community/protocol/rules/channel-rules.ts';
import type {
  Community,
  CommunityChannel,
  ControlState,
  PlainRumor,
  StreamKey,
} from '#src/community/protocol/types.ts';

/** Authors who must not trigger notifications in a channel. Missing lists don't restrict anyone. */
export interface ChannelSilence {
  /** Members who may not write although others may. */
  readonly sendDenied?: ReadonlySet<Pubkey>;
  /** Members who may write in a restricted channel at its general address. */
  readonly postAuthors?: ReadonlySet<Pubkey>;
  /** Members who may write there at the addresses for certified writers. */
  readonly writerAuthors?: ReadonlySet<Pubkey>;
  /** In unix seconds. */
  readonly timeouts?: readonly { readonly pk: Pubkey; readonly fromSecs: number; readonly until: number }[];
}

/** A channel in the live subscription, and the rules for its notifications. */
export interface WireChannelInput extends ChannelSilence {
  readonly relays: readonly RelayUrl[];
  readonly channel: CommunityChannel;
  readonly communityIdHex: CommunityId;
  /** Absent in the service worker, which doesn't have the member lists. */
  readonly community?: Community;
  readonly banned: ReadonlySet<Pubkey>;
  /** The account's own roles. */
  readonly roleMentions?: readonly MentionableRole[];
  /** Members who may mention everyone, and therefore every role. */
  readonly mentionEveryoneAuthors: ReadonlySet<Pubkey>;
  /** Set if all members may do that. */
  readonly mentionEveryoneAnyone?: true;
  readonly nicknames?: Readonly<Record<Pubkey, string>>;
}

/**
 * The community's other streams: control entries, guestbook, new keys or shared data, as far as this member has the
 * keys.
 */
export interface WirePlaneInput {
  readonly plane: 'control' | 'guestbook' | 'rekey' | 'appData';
  readonly relays: readonly RelayUrl[];
  readonly communityIdHex: CommunityId;
  readonly groups: readonly StreamKey[];
  /** Whether the community has ever changed its root. */
  readonly refounded: boolean;
}

export interface FollowedStreams {
  readonly channels: readonly WireChannelInput[];
  readonly planes: readonly WirePlaneInput[];
}

/** Whether these messages, the latest of the channel, mark it as unread. */
export type IsUnread = (channel: CommunityChannel, latest: readonly PlainRumor[]) => boolean;

/** The account's settings and read positions for the channels of its communities. */
export interface RoomMarks {
  readonly notifies: (communityId: CommunityId, channelId: ChannelId) => boolean;
  readonly unreadIn: (community: Community, state: ControlState | undefined, timeouts: Timeouts) => IsUnread;
}
