import { useEffect } from 'react';
import { isVelkRelayInfo } from '#src/core/relay/relay-info.ts';
import { useVisit } from '#src/core/relay/strange-relays.ts';
import { useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import { markVelkHost } from './workspace-media.ts';

/** Whether a relay is a workspace server. Its files load only with a signature. */
export function useIsVelkServer(relayUrl: string | undefined): { readonly isVelk: boolean; readonly ready: boolean } {
  const { data, isFetched } = useRelayInfo(relayUrl);
  const isVelk = isVelkRelayInfo(data);
  const isStranger = useVisit(relayUrl) === 'stranger';
  useEffect(() => {
    // Strangers' files aren't requested with a signature.
    if (isVelk && relayUrl && !isStranger) markVelkHost(relayUrl);
  }, [isStranger, isVelk, relayUrl]);
  return { isVelk, ready: data !== undefined || isFetched };
}
