// What this device has heard about the calls in a community's channels, shared by everything that watches the same
// channel.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { ListenersByKey } from '#src/core/listeners.ts';
import type { VoiceReaction } from '../types.ts';
import type { VoiceDirective } from './directives.ts';
import type { VoicePresenceMap } from './presence.ts';

/** Orders that stay in force until a moderator lifts them. */
export type StickyVerb = 'mute' | 'deafen';

/** By the public key of a channel's stream. */
const presence = new Map<Pubkey, VoicePresenceMap>();
/** By channel ID and member: the stream's public key changes when the channel gets new keys. */
const sticky = new Map<string, ReadonlySet<StickyVerb>>();
const joins = new ListenersByKey<Pubkey, [author: Pubkey]>();
const leaves = new ListenersByKey<Pubkey, [author: Pubkey]>();
const directives = new ListenersByKey<Pubkey, [directive: VoiceDirective]>();
const reactions = new ListenersByKey<Pubkey, [reaction: VoiceReaction]>();

export function voicePresenceMapFor(streamPk: Pubkey): VoicePresenceMap {
  registerExitReset('voice signals', resetVoiceSignalCaches);
  let map = presence.get(streamPk);
  if (!map) presence.set(streamPk, (map = new Map()));
  return map;
}

/** Notifies of everybody who joins the call, or joins again by another connection. */
export const onVoiceJoin = (streamPk: Pubkey, listener: (author: Pubkey) => void): Release =>
  joins.subscribe(streamPk, listener);
export const emitVoiceJoin = (streamPk: Pubkey, author: Pubkey): void => joins.notify(streamPk, author);

/** Notifies of everybody who announces that they leave, even if another device of theirs is still in the call. */
export const onVoiceLeave = (streamPk: Pubkey, listener: (author: Pubkey) => void): Release =>
  leaves.subscribe(streamPk, listener);
export const emitVoiceLeave = (streamPk: Pubkey, author: Pubkey): void => leaves.notify(streamPk, author);

/** Notifies once of each order whose author had the permission to give it. */
export const onVoiceDirective = (streamPk: Pubkey, listener: (directive: VoiceDirective) => void): Release =>
  directives.subscribe(streamPk, listener);

export function emitVoiceDirective({ current, idHex }: CommunityChannel, directive: VoiceDirective): void {
  const { target, verb } = directive;
  // An order that any moderator has lifted isn't imposed again.
  if (verb === 'unmute' || verb === 'undeafen') dropStickyVerb(idHex, target, verb === 'unmute' ? 'mute' : 'deafen');
  directives.notify(current.group.pk, directive);
}

export const onVoiceReaction = (streamPk: Pubkey, listener: (reaction: VoiceReaction) => void): Release =>
  reactions.subscribe(streamPk, listener);
export const emitVoiceReaction = (streamPk: Pubkey, reaction: VoiceReaction): void =>
  reactions.notify(streamPk, reaction);

const NOTHING: ReadonlySet<StickyVerb> = new Set();
const stickyKey = (channel: ChannelId, target: Pubkey): string => `${channel}|${target}`;

/** The orders that this device gives again whenever the member rejoins. */
export const stickyVerbsOf = (channel: ChannelId, target: Pubkey): ReadonlySet<StickyVerb> =>
  sticky.get(stickyKey(channel, target)) ?? NOTHING;

export function setStickyVerbs(channel: ChannelId, target: Pubkey, verbs: ReadonlySet<StickyVerb>): void {
  if (verbs.size > 0) sticky.set(stickyKey(channel, target), verbs);
  else sticky.delete(stickyKey(channel, target));
}

export const dropStickyVerb = (channel: ChannelId, target: Pubkey, verb: StickyVerb): void =>
  setStickyVerbs(channel, target, new Set([...stickyVerbsOf(channel, target)].filter((each) => each !== verb)));

function resetVoiceSignalCaches(): void {
  presence.clear();
  sticky.clear();
}
