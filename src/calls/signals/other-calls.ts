// Members of a channel's call who are elsewhere: at another broker, or in a call that does without a media server.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { normalizeBrokerUrl } from '#src/core/voice/brokers.ts';
import type { BrokerOrigin } from '../types.ts';
import { bridgeTransports, type VoicePresent, type VoiceRoster } from './presence.ts';

/**
 * How somebody takes part beside the media server: "both" is on the server too, and "bridge" also brings the others in.
 * "other" can't be heard here, "bridged" can.
 */
export type VoiceTransportBadge = 'both' | 'bridge' | 'other' | 'bridged';

/** Nothing for who is only on the media server. */
export function voiceTransportBadges(roster: VoiceRoster): ReadonlyMap<Pubkey, VoiceTransportBadge> {
  const bridged = bridgeTransports(roster);
  const badges = new Map<Pubkey, VoiceTransportBadge>();
  for (const { author, transport } of roster.otherTransport) {
    badges.set(author, bridged.has(transport) ? 'bridged' : 'other');
  }
  for (const { alsoOn, author, bridge } of roster.present) if (alsoOn) badges.set(author, bridge ? 'bridge' : 'both');
  return badges;
}

/** They are in a call of their own. Whoever names no broker isn't counted. */
export function membersOnOtherBrokers({ present }: VoiceRoster, myBroker: BrokerOrigin): readonly VoicePresent[] {
  const mine = normalizeBrokerUrl(myBroker);
  return mine ? present.filter(({ broker }) => broker && normalizeBrokerUrl(broker) !== mine) : [];
}
