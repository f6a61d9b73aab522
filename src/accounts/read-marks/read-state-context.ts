import { createContext, useContext } from 'react';

/** Up to when each room has been read, in Unix seconds, by the keys of `core/names/room-keys.ts`. */
export type ReadStateMap = Readonly<Record<string, number>>;

export interface ReadStateContextValue {
  readonly readState: ReadStateMap;
  /** 0 for an unread room. */
  readonly getLastRead: (key: string) => number;
  /** Never moves back. */
  readonly markRead: (key: string, seconds: number) => void;
  /** Merges several positions; only later ones count. */
  readonly hydrate: (map: ReadStateMap) => void;
}

export const ReadStateContext = createContext<ReadStateContextValue | undefined>(undefined);

/** Keeps its identity while messages are being read. */
export interface ReadMarker extends Pick<ReadStateContextValue, 'markRead'> {
  /** The current value. Components don't re-render when it changes. 0 for an unread room. */
  readonly lastReadNow: (key: string) => number;
}

export const ReadMarkerContext = createContext<ReadMarker | undefined>(undefined);

export function useReadState(): ReadStateContextValue {
  const value = useContext(ReadStateContext);
  if (!value) throw new Error('useReadState must be used within a ReadStateProvider');
  return value;
}

/** For components that don't display read positions, so they needn't re-render with every message seen. */
export function useReadMarker(): ReadMarker {
  const marker = useContext(ReadMarkerContext);
  if (!marker) throw new Error('useReadMarker must be used within a ReadStateProvider');
  return marker;
}
