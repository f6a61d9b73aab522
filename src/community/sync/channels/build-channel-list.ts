// Builds a community's channels with the keys of every epoch in which they can be read. Combines the keys that this
// account holds with the community's control entries, so that other code doesn't have to.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { visibleName } from '#src/core/profiles/visible-name.ts';
import { historyViewsOf, historyViewStreamKey } from '../keys/history-views.ts';
import { openPrivateChannelSeal } from '#src/community/protocol/editions/private-channel-seal.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveVoiceMediaKey, deriveVoiceSignerKey } from '#src/community/protocol/keys/stream-keys.ts';
import { channelPermissions } from '#src/community/protocol/roster/channel-permissions.ts';
import { holdsAll, PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { isValidRankKey } from '#src/community/protocol/roster/rank-key.ts';
import type {
  ChannelKey,
  ChannelMetadata,
  ChannelStream,
  Community,
  CommunityChannel,
  ControlState,
  Epoch,
  FoldedChannel,
  WriterLog,
} from '#src/community/protocol/types.ts';
import { writerSpans } from '#src/community/protocol/writers/writer-log.ts';
import { compareChannelsByPosition, compareChannelsByRank } from './channel-order.ts';
import { closedRootStreams, keyStreams, rootStreams } from './derived-streams.ts';
import { channelNameIn } from './local-name.ts';
import { channelViewOf, legacyCategoryName, legacyChannelPosition } from './legacy-placement.ts';

/**
 * In display order. Private channels are only included if the account has their key. Without a control state, only
 * those are known.
 */
export function buildCommunityChannelList(community: Community, controlState?: ControlState): CommunityChannel[] {
  const keys = new Map(community.privateChannels.map((channel) => [channelIdOf(channel), channel]));
  const folded = [...(controlState?.channels.values() ?? [])];
  const known = new Set(folded.map(({ channelIdHex }) => channelIdHex));
  const channels = folded
    .filter(({ deleted }) => !deleted)
    .flatMap((channel) => buildFoldedChannel(community, controlState!, channel, keys.get(channel.channelIdHex)) ?? []);
  const unknown = [...keys.values()].filter((channel) => !known.has(channelIdOf(channel))).map(buildUnknownChannel);
  const compare = controlState?.rankedRoster ? compareChannelsByRank(controlState) : compareChannelsByPosition;
  return [...channels, ...unknown].map(withVisibleName).toSorted(compare);
}

/** Other apps allow names without visible characters. */
function withVisibleName(channel: CommunityChannel): CommunityChannel {
  const name = channel.name && (visibleName(channel.name) || channel.idHex.slice(0, 8));
  return name === channel.name ? channel : { ...channel, name };
}

/** The deleted channels, with their keys, so that remaining data can be found. */
export function deletedCommunityChannels(community: Community, controlState?: ControlState): CommunityChannel[] {
  const deleted = [...(controlState?.channels ?? [])].filter(([, channel]) => channel.deleted);
  if (!controlState || deleted.length === 0) return [];
  const channels = new Map(deleted.map(([id, channel]) => [id, { ...channel, deleted: false }]));
  return buildCommunityChannelList(community, { ...controlState, channels }).filter(({ idHex }) => channels.has(idHex));
}

/** The channels that the user may see. Returns the same array if that's all of them. */
export function filterViewableChannels(
  channels: readonly CommunityChannel[],
  controlState: ControlState | undefined,
  viewer: Pubkey | undefined,
): readonly CommunityChannel[] {
  if (!controlState?.rankedRoster || !viewer) return channels;
  const { ownerHex, roster } = controlState;
  const viewable = channels.filter(({ idHex, isPrivate }) =>
    holdsAll(channelPermissions(roster, ownerHex, viewer, idHex, isPrivate), PERMISSIONS.VIEW_CHANNEL),
  );
  return viewable.length === channels.length ? channels : viewable;
}

/** A channel whose control entry hasn't arrived yet. Assumed to be public unless the account has a key for it. */
export function channelFromKeys(community: Community, idHex: ChannelId): CommunityChannel {
  const key = community.privateChannels.find((channel) => channelIdOf(channel) === idHex);
  if (key) return buildUnknownChannel(key);
  const id = parseHex32(idHex);
  const streams = rootStreams(community, id, idHex);
  return buildChannel({ id, idHex, name: '', isPrivate: false }, streams, community.root, community.rootEpoch)!;
}

/** The name of a channel that is mentioned somewhere. Works for deleted channels and those without a key. */
export function channelDisplayName(
  community: Community | undefined,
  controlState: ControlState | undefined,
  channelIdHex: ChannelId,
): string {
  const folded = controlState?.channels.get(channelIdHex);
  const key = community?.privateChannels.find((channel) => channelIdOf(channel) === channelIdHex);
  const sealedName = folded?.sealed && key && openPrivateChannelSeal(folded.sealed, key)?.metadata.name;
  const name = sealedName || folded?.name || key?.name || channelIdHex.slice(0, 8);
  return channelNameIn({ idHex: channelIdHex, name, custom: folded?.metadata?.custom });
}

/** The streams to which certified writers currently write. */
export const currentWriterStreams = ({ current, streams }: CommunityChannel): ChannelStream[] =>
  streams.filter(({ epoch, writer }) => writer && writer.to === undefined && epoch === current.epoch);

const channelIdOf = ({ id }: ChannelKey): ChannelId => bytesToHex(id) as ChannelId;

function buildFoldedChannel(
  community: Community,
  controlState: ControlState,
  folded: FoldedChannel,
  key: ChannelKey | undefined,
): CommunityChannel | undefined {
  const { channelIdHex: idHex, isPrivate, metadata, name } = folded;
  const id = parseHex32(idHex);
  const writers = controlState.writers?.get(idHex);
  if (isPrivate) return key && buildPrivateChannel(community, controlState, folded, key, writers);
  const ofRoots = rootStreams(community, id, idHex);
  const streams =
    key || writers ? [...ofRoots, ...(key ? keyStreams(key) : []), ...writerStreams(writers, ofRoots)] : ofRoots;
  const fields = { id, idHex, name, isPrivate, ...placementOf(metadata, controlState), view: channelViewOf(metadata) };
  return buildChannel(fields, streams, community.root, community.rootEpoch);
}

function buildPrivateChannel(
  community: Community,
  controlState: ControlState,
  { channelIdHex: idHex, metadata: publicMetadata, sealed }: FoldedChannel,
  key: ChannelKey,
  writers: WriterLog | undefined,
): CommunityChannel | undefined {
  const opened = sealed ? openPrivateChannelSeal(sealed, key) : { metadata: publicMetadata };
  const metadata = opened?.metadata;
  const publicUntil = opened && 'publicUntil' in opened ? opened.publicUntil : undefined;
  const keyedStreams = keyStreams(key);
  const ownEpochs = new Set(keyedStreams.map(({ epoch }) => epoch));
  const views = historyViewsOf(community.idHex, idHex)
    .filter(({ epoch }) => !ownEpochs.has(epoch))
    .map(({ epoch, view }): ChannelStream => ({ epoch, group: historyViewStreamKey(view) }));
  const streams = [
    ...keyedStreams,
    ...views,
    ...(publicUntil === undefined ? [] : closedRootStreams(community, key.id, Math.floor(publicUntil / 1000))),
    ...writerStreams(writers, keyedStreams),
  ];
  const fields = {
    id: key.id,
    idHex,
    name: metadata?.name || key.name || idHex.slice(0, 8),
    isPrivate: true,
    ...(metadata && placementOf(metadata, controlState)),
    view: metadata ? channelViewOf(metadata) : ('chat' as const),
    ...(publicUntil !== undefined && { publicUntil }),
  };
  return buildChannel(fields, streams, key.key, key.epoch);
}

/** A private channel whose control entry hasn't arrived. */
function buildUnknownChannel(key: ChannelKey): CommunityChannel {
  const idHex = channelIdOf(key);
  const fields = { id: key.id, idHex, name: key.name || idHex.slice(0, 8), isPrivate: true };
  return buildChannel(fields, keyStreams(key), key.key, key.epoch)!;
}

/** Call keys are derived on demand, because most channels never have calls. */
function buildChannel(
  fields: Omit<CommunityChannel, 'current' | 'streams' | 'voice'>,
  streams: readonly ChannelStream[],
  secret: Uint8Array,
  epoch: Epoch,
): CommunityChannel | undefined {
  const [current] = streams;
  if (!current) return undefined;
  let voice: CommunityChannel['voice'] | undefined;
  return {
    ...fields,
    streams,
    current,
    get voice() {
      voice ??= {
        room: deriveVoiceSignerKey(secret, fields.id, epoch),
        mediaKey: deriveVoiceMediaKey(secret, fields.id, epoch),
      };
      return voice;
    },
  };
}

function placementOf(
  metadata: ChannelMetadata,
  { categories, rankedRoster }: ControlState,
): Pick<CommunityChannel, 'category' | 'categoryId' | 'custom' | 'position' | 'positionKey' | 'topic'> {
  const record = typeof metadata.category === 'string' ? categories?.get(metadata.category) : undefined;
  const category =
    record && !record.deleted
      ? { category: record.name || record.idHex.slice(0, 8), categoryId: record.idHex }
      : undefined;
  const about = {
    ...(typeof metadata.topic === 'string' && { topic: metadata.topic }),
    ...(metadata.custom !== undefined && { custom: metadata.custom }),
  };
  if (rankedRoster) {
    return { ...category, ...about, ...(isValidRankKey(metadata.position) && { positionKey: metadata.position }) };
  }
  return {
    ...(category ?? { category: legacyCategoryName(metadata) }),
    ...about,
    position: legacyChannelPosition(metadata),
  };
}

/** Certified writers sign with their own key, and encrypt for everyone who can read the channel. */
function writerStreams(log: WriterLog | undefined, base: readonly ChannelStream[]): ChannelStream[] {
  if (!log) return [];
  return writerSpans(log).flatMap(({ certifier, epoch: writerEpoch, from, pk, to }) =>
    base.map((stream) => ({
      epoch: stream.epoch,
      ...(stream.retiredAt !== undefined && { retiredAt: stream.retiredAt }),
      group: {
        pk,
        get convKey() {
          return stream.group.convKey;
        },
        restricted: true as const,
      },
      writer: { epoch: writerEpoch, from, ...(to !== undefined && { to }), ...(certifier && { certifier }) },
    })),
  );
}
