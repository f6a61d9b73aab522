import { useMemo, useSyncExternalStore, type ReactNode } from 'react';
import { useCurrentUser } from '../login/current-user.ts';
import { ReadStateContext, type ReadStateMap } from './read-state-context.ts';
import { DeviceReadState } from './read-state.ts';

const NOTHING_READ: ReadStateMap = {};

export function ReadStateProvider({ children }: { readonly children: ReactNode }) {
  const pubkey = useCurrentUser().user?.pubkey;
  const device = useMemo(() => (pubkey ? new DeviceReadState(pubkey) : undefined), [pubkey]);
  const readState = useSyncExternalStore(device?.subscribe ?? subscribeToNothing, device?.read ?? readNothing);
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
