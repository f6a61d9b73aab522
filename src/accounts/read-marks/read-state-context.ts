import { createContext, useContext } from 'react';

/** Until when each room has been read, in unix seconds, by the keys of `core/names/room-keys.ts`. */
export type ReadStateMap = Readonly<Record<string, number>>;

export interface ReadStateContextValue {
  readonly readState: ReadStateMap;
  /** 0 for a room that has not been read. */
  readonly getLastRead: (key: string) => number;
  /** Never moves back. */
  readonly markRead: (key: string, seconds: number) => void;
  /** Takes over many times at once, where they are later. */
  readonly hydrate: (map: ReadStateMap) => void;
}

export const ReadStateContext = createContext<ReadStateContextValue | undefined>(undefined);

/** Stays the same while messages are read. */
export interface ReadMarker extends Pick<ReadStateContextValue, 'markRead'> {
  /** As of now: nobody draws again when it changes. 0 for a room that has not been read. */
  readonly lastReadNow: (key: string) => number;
}

export const ReadMarkerContext = createContext<ReadMarker | undefined>(undefined);

export function useReadState(): ReadStateContextValue {
  const value = useContext(ReadStateContext);
  if (!value) throw new Error('useReadState must be used within a ReadStateProvider');
  return value;
}

/** For whoever shows nothing of what has been read, and need not draw again with every message that is seen. */
export function useReadMarker(): ReadMarker {
  const marker = useContext(ReadMarkerContext);
  if (!marker) throw new Error('useReadMarker must be used within a ReadStateProvider');
  return marker;
}
