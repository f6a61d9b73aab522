import { createContext, useContext } from 'react';
import type { Nip29Route } from '#src/shell/routes/route-path.ts';
import type { Huddle } from './huddles.ts';

/** What rows of a workspace channel need to know about it. */
export interface VelkChannel {
  readonly room: Nip29Route;
  /** The key with which the server signs; undefined until it is known. */
  readonly serverPubkey?: string | undefined;
  readonly huddles: ReadonlyMap<string, Huddle>;
}

export const VelkChannelContext = createContext<VelkChannel | undefined>(undefined);

export const useVelkChannel = (): VelkChannel | undefined => useContext(VelkChannelContext);
