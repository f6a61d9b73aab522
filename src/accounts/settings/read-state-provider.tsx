import { useDeferredValue, useMemo, useSyncExternalStore, type ReactNode } from 'react';
import { useCurrentUser } from '../login/current-user.ts';
import { ReadStateContext, type ReadStateMap } from './read-state-context.ts';
import { DeviceReadState } from './read-state.ts';

const NOTHING_READ: ReadStateMap = {};

export function ReadStateProvider({ children }: { readonly children: ReactNode }) {
  const pubkey = useCurrentUser().user?.pubkey;
  const device = useMemo(() => (pubkey ? new DeviceReadState(pubkey) : undefined), [pubkey]);
  const newest = useSyncExternalStore(device?.subscribe ?? subscribeToNothing, device?.read ?? readNothing);
  // Every message that is seen changes it, for half of the page. That must not hold up the message itself.
  const settled = useDeferredValue(newest);
  const readState = useDeferredValue(device) === device ? settled : newest;
  const hydrate = (map: ReadStateMap) => device?.merge(map);
  const value = {
    readState,
    getLastRead: (key: string) => readState[key] ?? 0,
    markRead: (key: string, seconds: number) => hydrate({ [key]: seconds }),
    hydrate,
  };
  return <ReadStateContext value={value}>{children}</ReadStateContext>;
}

const subscribeToNothing = () => () => {};
const readNothing = () => NOTHING_READ;
