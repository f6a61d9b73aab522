import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import { relayKeyOf } from '../model/relay-key.ts';

/** The key with which a relay signs; undefined until it is known. */
export const useRelayKey = (relayUrl: string | undefined): Pubkey | undefined =>
  relayKeyOf(useRelayInfo(relayUrl).data);
