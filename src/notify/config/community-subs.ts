import { bytesToHex } from '@noble/hashes/utils.js';
import { clockOffsetMs } from '#src/core/clock.ts';
import { compareTexts } from '#src/core/compare-texts.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { isEncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import { channelGitRepositories } from '#src/community/protocol/rules/channel-git.ts';
import { channelWriterAllowlist, channelWriters } from '#src/community/protocol/rules/channel-members.ts';
import { channelMutedMembers } from '#src/community/protocol/rules/muted-members.ts';
import { everyoneMayMentionAll } from '#src/community/protocol/rules/everyone-mentions.ts';
import { messageExpirationSeconds } from '#src/community/protocol/rules/message-lifetime.ts';
import { everyoneMentioners, mentionableRolesOf } from '#src/community/protocol/rules/role-mentions.ts';
import type {
  ChannelStream,
  Community,
  CommunityChannel,
  ControlState,
  StreamKey,
} from '#src/community/protocol/types.ts';
import {
  buildCommunityChannelList,
  currentWriterStreams,
  filterViewableChannels,
} from '#src/community/sync/channels/build-channel-list.ts';
import { channelNameIn } from '#src/community/sync/channels/local-name.ts';
import { secretStreamKeys } from '#src/community/sync/channels/living-streams.ts';
import { prepareStreamKeys } from '#src/community/sync/keys/derive-stream-keys.ts';
import type { CommunityNotificationSub, MemberTimeoutSpan, NotificationStream } from './types.ts';

const UNNAMED = 'Community';

interface SubContext {
  /** Milliseconds. */
  readonly joinedAtMs?: number;
  readonly viewer?: Pubkey | undefined;
  readonly timeouts?: readonly MemberTimeoutSpan[];
  readonly nicknames?: Readonly<Record<string, string>>;
}

interface CommunityNotificationSubs {
  readonly subs: readonly CommunityNotificationSub[];
  /** Relays only send the messages after a login with these keys. */
  readonly streamKeys: readonly StreamKey[];
}

/**
 * One entry per address at which the viewer may receive messages. Without a control state, only few rules are known.
 */
export function buildCommunityNotificationSubs(
  community: Community,
  controlState: ControlState | undefined,
  context: SubContext = {},
): CommunityNotificationSubs {
  if (community.relays.length === 0) return { subs: [], streamKeys: [] };
  const ofCommunity = communityPart(community, controlState, context);
  const channels = readableChannels(community, controlState, context.viewer);
  const subs = channels.flatMap((channel) => channelSubs(channel, community, controlState, ofCommunity));
  return {
    subs: subs.toSorted((a, b) => compareTexts(a.channelId, b.channelId)),
    streamKeys: channels.flatMap(secretStreamKeys),
  };
}

const readableChannels = (community: Community, controlState: ControlState | undefined, viewer: Pubkey | undefined) =>
  filterViewableChannels(buildCommunityChannelList(community, controlState), controlState, viewer).filter(
    ({ streams }) => streams.length > 0,
  );

/** Computes the keys that the entries need. On a new device each takes a moment, so the page can render in between. */
export async function prepareSubKeys(...of: Parameters<typeof readableChannels>): Promise<void> {
  const channels = readableChannels(...of);
  await prepareStreamKeys(channels);
  const streams = channels.flatMap((channel) => [channel.current, ...currentWriterStreams(channel)]);
  await mapInSlices(streams, ({ group }) => group.convKey);
}

function channelSubs(
  channel: CommunityChannel,
  { relays }: Community,
  state: ControlState | undefined,
  community: ReturnType<typeof communityPart>,
): CommunityNotificationSub[] {
  const { idHex } = channel;
  const sendDenied = state ? channelMutedMembers(state, idHex) : [];
  const managers = state && channelWriterAllowlist(state, idHex);
  const writers = state && channelWriters(state, idHex);
  const metadata = state?.channels.get(idHex)?.metadata;
  const subOf = (
    stream: ChannelStream,
    postAuthors: readonly Pubkey[] | undefined,
    gitAttachments: CommunityNotificationSub['gitAttachments'],
  ): CommunityNotificationSub => ({
    relays,
    communityId: community.communityId,
    communityName: community.communityName,
    channelId: idHex,
    channelName: channelNameIn(channel),
    streams: [streamOf(stream)],
    banned: community.banned,
    ...community.mentions,
    ...(sendDenied.length > 0 && { sendDenied }),
    ...(postAuthors && { postAuthors }),
    ...community.members,
    timerSecs: community.timerSecs,
    gitAttachments,
  });
  return [
    subOf(channel.current, managers, metadata ? channelGitRepositories(metadata) : []),
    ...currentWriterStreams(channel).map((stream) => subOf(stream, writers, [])),
  ];
}

/** The part that all channels of a community share, grouped as in the result. */
function communityPart(
  { idHex, name, owner }: Community,
  state: ControlState | undefined,
  { joinedAtMs, nicknames = {}, timeouts = [], viewer }: SubContext,
) {
  const metadata = state?.metadata;
  const roles = state && viewer ? mentionableRolesOf(state.roster, viewer) : [];
  const everyoneAuthors = state ? everyoneMentioners(state.roster, state.ownerHex) : [owner];
  const offsetMs = clockOffsetMs();
  return {
    communityId: idHex,
    communityName: metadata?.name || name || UNNAMED,
    banned: [...(state?.banned ?? [])].toSorted(),
    mentions: {
      mentionEveryoneAuthors: everyoneAuthors,
      ...(state && everyoneMayMentionAll(state.roster) && { mentionEveryoneAnyone: true as const }),
      ...(state &&
        roles.length > 0 && {
          roleMentions: roles.toSorted((a, b) => compareTexts(a.id, b.id)),
          roleMentionAuthors: everyoneAuthors,
        }),
      ...(offsetMs !== 0 && { clockOffsetMs: offsetMs }),
    },
    members: {
      ...(timeouts.length > 0 && { timeouts }),
      ...(Object.keys(nicknames).length > 0 && { nicknames }),
      ...(joinedAtMs !== undefined && { joinedAtMs }),
      ...(isEncryptedImageRef(metadata?.icon) && { communityImage: metadata.icon }),
    },
    timerSecs: messageExpirationSeconds(metadata),
  };
}

const streamOf = ({ epoch, group, writer }: ChannelStream): NotificationStream => ({
  pk: group.pk,
  convKey: bytesToHex(group.convKey),
  epoch: String(epoch),
  ...(writer && { wepoch: String(writer.epoch) }),
});
