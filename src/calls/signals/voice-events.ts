// What this device has heard of the calls in a community's channels. All who look at one channel share it.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { ListenersByKey } from '#src/core/listeners.ts';
import type { VoiceReaction } from '../types.ts';
import type { VoiceDirective } from './directives.ts';
import type { VoicePresenceMap } from './presence.ts';

/** Verbs that hold on for as long as the moderator wants. */
export type StickyVerb = 'mute' | 'deafen';

/** By the address of a channel's stream. */
const presence = new Map<Pubkey, VoicePresenceMap>();
/** By channel and person: a channel that gets new keys has another address. */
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

/** Hears of everybody who comes into the call, also by another connection than before. */
export const onVoiceJoin = (streamPk: Pubkey, listener: (author: Pubkey) => void): Release =>
  joins.subscribe(streamPk, listener);
export const tellVoiceJoin = (streamPk: Pubkey, author: Pubkey): void => joins.notify(streamPk, author);

/** Hears of everybody who says that they leave, also when they are still here with another device. */
export const onVoiceLeave = (streamPk: Pubkey, listener: (author: Pubkey) => void): Release =>
  leaves.subscribe(streamPk, listener);
export const tellVoiceLeave = (streamPk: Pubkey, author: Pubkey): void => leaves.notify(streamPk, author);

/** Hears of each order once, when its author may give it. */
export const onVoiceDirective = (streamPk: Pubkey, listener: (directive: VoiceDirective) => void): Release =>
  directives.subscribe(streamPk, listener);

export function tellVoiceDirective({ current, idHex }: CommunityChannel, directive: VoiceDirective): void {
  const { target, verb } = directive;
  // Whoever has lifted it, it is not imposed again.
  if (verb === 'unmute' || verb === 'undeafen') dropStickyVerb(idHex, target, verb === 'unmute' ? 'mute' : 'deafen');
  directives.notify(current.group.pk, directive);
}

export const onVoiceReaction = (streamPk: Pubkey, listener: (reaction: VoiceReaction) => void): Release =>
  reactions.subscribe(streamPk, listener);
export const tellVoiceReaction = (streamPk: Pubkey, reaction: VoiceReaction): void =>
  reactions.notify(streamPk, reaction);

const NOTHING: ReadonlySet<StickyVerb> = new Set();
const stickyKey = (channel: ChannelId, target: Pubkey): string => `${channel}|${target}`;

/** What this device imposes on somebody anew with each session. */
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
