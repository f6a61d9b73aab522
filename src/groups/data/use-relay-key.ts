import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import { relayKeyOf } from '../model/relay-key.ts';

/** With which key a relay signs; nothing as long as it has not told. */
export const useRelayKey = (relayUrl: string | undefined): Pubkey | undefined =>
  relayKeyOf(useRelayInfo(relayUrl).data);
