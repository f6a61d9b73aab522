// Gives moderators' orders in a channel's call. Mutes and deafens are repeated for members who leave and come back.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { authorityTag } from '#src/community/protocol/authority.ts';
import { canActOnMember } from '#src/community/protocol/roster/outranks.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { authorityCitationFor } from '#src/community/sync/control/authority-citation.ts';
import { permissionForVoiceVerb, VOICE_DIRECTIVE_KIND, voiceDirectiveTags, type VoiceVerb } from './directives.ts';
import { publishVoiceSignal, type VoicePlace } from './publish-voice-signal.ts';
import { shownControlState } from './roster-watch.ts';
import { dropStickyVerb, onVoiceJoin, setStickyVerbs, stickyVerbsOf } from './voice-events.ts';

export function mayOrder(community: Community, me: Pubkey, target: Pubkey, verb: VoiceVerb): boolean {
  const state = shownControlState(community);
  if (!state || state.banned.has(me)) return false;
  return canActOnMember(state.roster, me, state.ownerHex, target, permissionForVoiceVerb(verb));
}

/** Resolves to whether the order was sent. */
export async function giveVoiceOrder(
  place: VoicePlace,
  target: Pubkey,
  verb: VoiceVerb,
  to?: ChannelId,
): Promise<boolean> {
  if (!mayOrder(place.community, place.user.pubkey, target, verb)) return false;
  const isSent = await publishOrder(place, target, verb, to).catch(() => false);
  if (isSent) remember(place.channel.idHex, target, verb);
  return isSent;
}

function publishOrder(place: VoicePlace, target: Pubkey, verb: VoiceVerb, to?: ChannelId): Promise<boolean> {
  const { community, user } = place;
  const authority = authorityCitationFor(community, shownControlState(community), user.pubkey);
  const tags = [...voiceDirectiveTags(target, verb, to), ...(authority ? [authorityTag(authority)] : [])];
  return publishVoiceSignal(place, VOICE_DIRECTIVE_KIND, '', tags);
}

function remember(channel: ChannelId, target: Pubkey, verb: VoiceVerb): void {
  switch (verb) {
    case 'mute':
    case 'deafen':
      return setStickyVerbs(channel, target, new Set([...stickyVerbsOf(channel, target), verb]));
    case 'unmute':
      return dropStickyVerb(channel, target, 'mute');
    case 'undeafen':
      return dropStickyVerb(channel, target, 'deafen');
    case 'move':
    case 'disconnect':
      return setStickyVerbs(channel, target, new Set());
  }
}

/**
 * By the public key of the channel's stream. If several components moderate the same call, only the first repeats
 * orders.
 */
const keepers = new Map<Pubkey, readonly VoicePlace[]>();

/** An order only applies to the session in which it was given, so members who come back are muted or deafened again. */
export function keepSilenced(place: VoicePlace): Release {
  const { channel, community, user } = place;
  const { pk } = channel.current.group;
  keepers.set(pk, [...(keepers.get(pk) ?? []), place]);
  const stop = onVoiceJoin(pk, (author) => {
    if (keepers.get(pk)?.[0] !== place) return;
    const verbs = [...stickyVerbsOf(channel.idHex, author)].filter((verb) =>
      mayOrder(community, user.pubkey, author, verb),
    );
    setStickyVerbs(channel.idHex, author, new Set(verbs));
    for (const verb of verbs) publishOrder(place, author, verb).catch(() => {});
  });
  return () => {
    stop();
    const others = (keepers.get(pk) ?? []).filter((each) => each !== place);
    if (others.length > 0) keepers.set(pk, others);
    else keepers.delete(pk);
  };
}
