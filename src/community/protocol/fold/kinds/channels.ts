/*
 * Folds channel editions into channel entries through foldDeletable. With ranked roles, it then
 * opens the seals of private channels whose keys are among the hints, and records the creators
 * found there in a copy of the roster.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { ChannelContent } from '../../editions/parse-channel-metadata.ts';
import { readChannel } from '../../editions/edition-contents.ts';
import type { EditionLink } from '../../editions/edition-link.ts';
import { openPrivateChannelSeal } from '../../editions/private-channel-seal.ts';
import { EDITION } from '../../kinds.ts';
import { PERMISSIONS } from '../../roster/permissions.ts';
import type { ControlState, FoldedChannel, Hex64 } from '../../types.ts';
import { foldDeletable } from '../deletable-entities.ts';
import type { FoldPass } from '../fold-pass.ts';

export function foldChannels(pass: FoldPass): Partial<ControlState> {
  const { hints } = pass.source;
  const { rankedRoster, roster } = pass.state;
  const isManager = pass.writtenWith(PERMISSIONS.MANAGE_CHANNELS);
  // Channels from before the community had ranked roles weren't tied to it. Only for those are unbound editions
  // accepted.
  const mayBeUnbound = (entity: Hex64) =>
    !rankedRoster || !roster.legacyChannels || roster.legacyChannels.includes(entity);
  const channels = foldDeletable(pass, {
    kind: EDITION.channel,
    // With ranked roles and legacyChannels holding only channel a, an unbound edition for channel
    // b is refused even from a manager. A binding only lifts that condition; the author needs the
    // permission either way.
    mayWrite: (link) => (link.edition.binding !== undefined || mayBeUnbound(link.entity)) && isManager(link),
    read: readChannel,
    isDeletion: ({ metadata }) => metadata.deleted === true,
    entryOf: channelOf,
    hinted: new Map(hints.channels?.map((channel) => [channel.channelIdHex, channel])),
  });
  const creators = rankedRoster && creatorsOf(channels.values(), pass);
  // The roster is left out when no creator was found, so the result then has only the channels.
  return { channels, ...(creators && creators.size > 0 && { roster: { ...roster, creators } }) };
}

/**
 * The flag passed in decides about deletion, and a deleted channel's metadata is marked to match
 * even if its content doesn't say so. A seal takes the hash of the preceding edition along, if
 * there is one, because creatorsOf later opens it from this entry alone.
 */
function channelOf({ metadata, sealed }: ChannelContent, { entity, prev }: EditionLink, isDeleted: boolean) {
  const channel: FoldedChannel = {
    channelIdHex: entity as ChannelId,
    name: metadata.name,
    isPrivate: metadata.private,
    deleted: isDeleted,
    metadata: isDeleted ? { ...metadata, deleted: true } : metadata,
    ...(sealed && { sealed: { ...sealed, ...(prev && { prevHex: prev }) } }),
  };
  return channel;
}

/** The creators of the private channels that this member can read. */
function creatorsOf(channels: Iterable<FoldedChannel>, { source }: FoldPass): ReadonlyMap<Hex64, Pubkey> {
  // Held ids are bytes, which a Map would compare by reference, so they become hex like the
  // channels' ids.
  const held = new Map(source.hints.heldChannels?.map((keys) => [bytesToHex(keys.id), keys]));
  const creators = new Map<Hex64, Pubkey>();
  for (const { channelIdHex, deleted, isPrivate, sealed } of channels) {
    const keys = held.get(channelIdHex);
    if (!keys || !isPrivate || deleted || !sealed) continue;
    // A seal that yields no creator leaves the channel out of the map.
    const creator = openPrivateChannelSeal(sealed, keys)?.creator;
    if (creator) creators.set(channelIdHex, creator);
  }
  return creators;
}
