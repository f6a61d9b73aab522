import { useEffect } from 'react';
import { isVelkRelayInfo } from '#src/core/relay/relay-info.ts';
import { useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import { markVelkHost } from './workspace-media.ts';

/** Whether a relay is a workspace server. Its files load only with a signature. */
export function useIsVelkServer(relayUrl: string | undefined): { readonly isVelk: boolean; readonly ready: boolean } {
  const { data, isFetched } = useRelayInfo(relayUrl);
  const isVelk = isVelkRelayInfo(data);
  useEffect(() => {
    if (isVelk && relayUrl) markVelkHost(relayUrl);
  }, [isVelk, relayUrl]);
  return { isVelk, ready: data !== undefined || isFetched };
}
