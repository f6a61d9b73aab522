import { createContext, useContext } from 'react';

/** Until when each room has been read, in unix seconds, by the keys of `core/names/room-keys.ts`. */
export type ReadStateMap = Readonly<Record<string, number>>;

export interface ReadStateContextValue {
  readonly readState: ReadStateMap;
  /** 0 for a room that has not been read. */
  readonly getLastRead: (key: string) => number;
  /** Never moves back. */
  readonly markRead: (key: string, seconds: number) => void;
  /** Takes over times that came from elsewhere, where they are later. */
  readonly hydrate: (map: ReadStateMap) => void;
}

export const ReadStateContext = createContext<ReadStateContextValue | undefined>(undefined);

export function useReadState(): ReadStateContextValue {
  const value = useContext(ReadStateContext);
  if (!value) throw new Error('useReadState must be used within a ReadStateProvider');
  return value;
}
