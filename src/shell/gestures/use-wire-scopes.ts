import { useEffect, useEffectEvent } from 'react';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';

/** Calls back with every batch of changed scopes of the device database, from this tab and others. */
export function useWireScopes(callback: (scopes: ReadonlySet<string>) => void): void {
  const onScopes = useEffectEvent(callback);
  useEffect(() => subscribeWireScopes((scopes) => onScopes(scopes)), []);
}
