import type { Rumor } from '#src/core/contracts/events.ts';
import { parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayInfo } from '#src/core/relay/relay-info.ts';

/** The key with which a relay signs events about its groups. Not every relay states it. */
export const relayKeyOf = (info: RelayInfo | undefined): Pubkey | undefined =>
  parsePubkey(info?.self) ?? parsePubkey(info?.pubkey);

/** Anyone can write such events, so if the relay's key is known, only events signed with it count. */
export const signedByRelay = <Event extends Pick<Rumor, 'pubkey'>>(
  events: readonly Event[],
  relayKey: Pubkey | undefined,
): readonly Event[] => (relayKey ? events.filter(({ pubkey }) => pubkey === relayKey) : events);
