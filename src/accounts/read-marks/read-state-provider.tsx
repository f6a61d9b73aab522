import { useDeferredValue, useMemo, useSyncExternalStore, type ReactNode } from 'react';
import { useCurrentUser } from '../login/current-user.ts';
import { ReadMarkerContext, ReadStateContext, type ReadStateMap } from './read-state-context.ts';
import { DeviceReadState } from './read-state.ts';

const NOTHING_READ: ReadStateMap = {};

export function ReadStateProvider({ children }: { readonly children: ReactNode }) {
  const pubkey = useCurrentUser().user?.pubkey;
  const device = useMemo(() => (pubkey ? new DeviceReadState(pubkey) : undefined), [pubkey]);
  const newest = useSyncExternalStore(device?.subscribe ?? subscribeToNothing, device?.read ?? readNothing);
  // Every message seen changes the positions, which re-renders half of the page. That must not delay the message
  // itself.
  const settled = useDeferredValue(newest);
  const readState = useDeferredValue(device) === device ? settled : newest;
  const hydrate = (map: ReadStateMap) => device?.merge(map);
  const markRead = (key: string, seconds: number) => hydrate({ [key]: seconds });
  const marker = { markRead, lastReadNow: (key: string) => device?.read()[key] ?? 0 };
  const value = { readState, getLastRead: (key: string) => readState[key] ?? 0, markRead, hydrate };
  return (
    <ReadMarkerContext value={marker}>
      <ReadStateContext value={value}>{children}</ReadStateContext>
    </ReadMarkerContext>
  );
}

const subscribeToNothing = () => () => {};
const readNothing = () => NOTHING_READ;
