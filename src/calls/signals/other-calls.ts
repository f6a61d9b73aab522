// Members of a channel's call who are elsewhere: at another broker, or in a call without a media server.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { normalizeBrokerUrl } from '#src/core/voice/brokers.ts';
import type { BrokerOrigin } from '../types.ts';
import { bridgeTransports, type VoicePresent, type VoiceRoster } from './presence.ts';

/**
 * How a member takes part outside the media server. "both": also on the server. "bridge": also on the server, and
 * relays the others' audio into the room. "other": can't be heard here. "bridged": can be heard through a bridge.
 */
export type VoiceTransportBadge = 'both' | 'bridge' | 'other' | 'bridged';

/** Members who are only on the media server have no badge. */
export function voiceTransportBadges(roster: VoiceRoster): ReadonlyMap<Pubkey, VoiceTransportBadge> {
  const bridged = bridgeTransports(roster);
  const badges = new Map<Pubkey, VoiceTransportBadge>();
  for (const { author, transport } of roster.otherTransport) {
    badges.set(author, bridged.has(transport) ? 'bridged' : 'other');
  }
  for (const { alsoOn, author, bridge } of roster.present) if (alsoOn) badges.set(author, bridge ? 'bridge' : 'both');
  return badges;
}

/** Members at another broker are in a separate call. Those who name no broker aren't counted. */
export function membersOnOtherBrokers({ present }: VoiceRoster, myBroker: BrokerOrigin): readonly VoicePresent[] {
  const mine = normalizeBrokerUrl(myBroker);
  return mine ? present.filter(({ broker }) => broker && normalizeBrokerUrl(broker) !== mine) : [];
}
