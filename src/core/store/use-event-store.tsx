import { createContext, type ReactNode, useContext, useState } from 'react';
import type { EventStore } from '../contracts/store.ts';
import { getEventStore } from './event-store.ts';

export const EventStoreContext = createContext<Promise<EventStore> | null>(null);

export function useEventStore(): Promise<EventStore> {
  const store = useContext(EventStoreContext);
  if (!store) throw new Error('useEventStore must be used within an EventStoreProvider');
  return store;
}

/** Opens the device database when the tree mounts, before any component requests data. */
export function EventStoreProvider({ children }: { children: ReactNode }) {
  const [store] = useState(() => openEarly(getEventStore()));
  return <EventStoreContext value={store}>{children}</EventStoreContext>;
}

function openEarly(store: Promise<EventStore>): Promise<EventStore> {
  // The first read opens the main tenant. If that fails, the next caller gets an error too and can handle it.
  store.then((opened) => opened.query([{ kinds: [0], limit: 1 }])).catch(() => {});
  return store;
}
