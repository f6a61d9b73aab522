import { useEffect, useEffectEvent } from 'react';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';

const GATHER_MS = 500;

/** Like `useWireScopes`, but combines changes, for callers that then read a lot: busy groups change all the time. */
export function useGatheredScopes(callback: (scopes: ReadonlySet<string>) => void): void {
  const onScopes = useEffectEvent(callback);
  useEffect(() => {
    let gathered = new Set<string>();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const handOn = () => {
      clearTimeout(timer);
      timer = undefined;
      const scopes = gathered;
      gathered = new Set();
      if (scopes.size > 0) onScopes(scopes);
    };
    const stop = subscribeWireScopes((scopes) => {
      for (const scope of scopes) gathered.add(scope);
      timer ??= setTimeout(handOn, GATHER_MS);
    });
    return () => {
      stop();
      handOn();
    };
  }, []);
}
