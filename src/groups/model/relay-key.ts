import type { Rumor } from '#src/core/contracts/events.ts';
import { parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayInfo } from '#src/core/relay/relay-info.ts';

/** With which key a relay signs what it says about its groups. Not every relay tells. */
export const relayKeyOf = (info: RelayInfo | undefined): Pubkey | undefined =>
  parsePubkey(info?.self) ?? parsePubkey(info?.pubkey);

/** Anybody can write such events, so with the relay's key known no other counts. */
export const signedByRelay = <Event extends Pick<Rumor, 'pubkey'>>(
  events: readonly Event[],
  relayKey: Pubkey | undefined,
): readonly Event[] => (relayKey ? events.filter(({ pubkey }) => pubkey === relayKey) : events);
