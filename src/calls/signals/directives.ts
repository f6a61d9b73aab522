// Orders that moderators give in a channel's call. Each device carries them out itself, after checking the sender's
// permissions.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { parseChannelId } from '#src/core/contracts/ids.ts';
import { singleTagValue } from '#src/community/protocol/blobs/single-tag.ts';
import { isValidXOnlyKey } from '#src/community/protocol/guestbook/admitted-rumors.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { isWithinClockWindow } from '#src/community/sync/wire/watch-group-wraps.ts';
import { isVoiceEntryLive, type VoicePresenceMap, type VoiceRosterEntry } from './presence.ts';

export const VOICE_DIRECTIVE_KIND = 23_314;

/** An order may have been sent just before its target joined. */
const GRACE_MS = 10_000;

const PERMISSION_FOR = {
  mute: PERMISSIONS.MUTE_MEMBERS,
  unmute: PERMISSIONS.MUTE_MEMBERS,
  deafen: PERMISSIONS.DEAFEN_MEMBERS,
  undeafen: PERMISSIONS.DEAFEN_MEMBERS,
  move: PERMISSIONS.MOVE_MEMBERS,
  disconnect: PERMISSIONS.MOVE_MEMBERS,
} as const;

export type VoiceVerb = keyof typeof PERMISSION_FOR;

export interface VoiceDirective {
  readonly author: Pubkey;
  readonly target: Pubkey;
  readonly verb: VoiceVerb;
  /** The channel to which a member is moved. */
  readonly to?: ChannelId;
  readonly ms: number;
}

export const permissionForVoiceVerb = (verb: VoiceVerb): bigint => PERMISSION_FOR[verb];

export const voiceDirectiveTags = (target: Pubkey, verb: VoiceVerb, to?: ChannelId): string[][] => [
  ['p', target],
  ['do', verb],
  ...(verb === 'move' && to ? [['to', to]] : []),
];

export function parseVoiceDirective({ author, kind, ms, tags }: PlainRumor): VoiceDirective | undefined {
  if (kind !== VOICE_DIRECTIVE_KIND) return undefined;
  const [target, verb, place] = ['p', 'do', 'to'].map((name) => singleTagValue(tags, name));
  const pubkey = typeof target === 'string' ? target.toLowerCase() : '';
  const to = typeof place === 'string' ? parseChannelId(place.toLowerCase()) : undefined;
  if (!isValidXOnlyKey(pubkey) || !isVerb(verb) || (place !== undefined && !to)) return undefined;
  if (verb === 'move' && !to) return undefined;
  return { author, target: pubkey, verb, ...(to && { to }), ms };
}

const isVerb = (value: unknown): value is VoiceVerb =>
  typeof value === 'string' && Object.hasOwn(PERMISSION_FOR, value);

/** An order only applies to the session during which it was given. */
export function directiveApplies(entry: VoiceRosterEntry | undefined, ms: number, nowMs: number): boolean {
  if (!isWithinClockWindow(ms, nowMs) || entry?.status !== 'joined' || !isVoiceEntryLive(entry, nowMs)) return false;
  return ms + GRACE_MS >= Math.min(entry.sinceMs, entry.sinceHeard);
}

/**
 * Returns whether the order changed what its target may do. Of two orders with the same time, the stricter one wins.
 */
export function applyVoiceDirective(
  map: VoicePresenceMap,
  { ms, target, verb }: VoiceDirective,
  nowMs: number,
): boolean {
  const entry = map.get(target);
  if (!entry || !directiveApplies(entry, ms, nowMs) || verb === 'move' || verb === 'disconnect') return false;
  const isStrict = verb === 'mute' || verb === 'deafen';
  const isAboutSpeech = verb === 'mute' || verb === 'unmute';
  const [before = false, at = -1] = isAboutSpeech
    ? [entry.serverMuted, entry.mutedAt]
    : [entry.serverDeafened, entry.deafenedAt];
  if (!(ms > at || (ms === at && isStrict))) return false;
  map.set(target, {
    ...entry,
    ...(isAboutSpeech ? { serverMuted: isStrict, mutedAt: ms } : { serverDeafened: isStrict, deafenedAt: ms }),
  });
  return before !== isStrict;
}
