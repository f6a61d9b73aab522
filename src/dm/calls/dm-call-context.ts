// What conversations know of calls between two people. `calls/direct` fills it.
import { createContext, useContext, type ComponentType } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';

export interface DmCallContextValue {
  /** Whether this login can make encrypted calls. */
  readonly canCall: boolean;
  /** Who is calling right now. */
  readonly caller: Pubkey | undefined;
  /** With whom the account has a call on this device, also while it still rings there. */
  readonly talkingWith: Pubkey | undefined;
  /** Resolves when it is settled whether the call can be heard there. */
  readonly startCall: (peer: Pubkey) => Promise<void>;
  readonly acceptCall: () => void;
  readonly declineCall: () => void;
  /** Who of a conversation is in its call, or calls. */
  readonly People: ComponentType<{ readonly peer: Pubkey }> | undefined;
}

export const NO_DM_CALLS: DmCallContextValue = {
  canCall: false,
  caller: undefined,
  talkingWith: undefined,
  startCall: async () => {},
  acceptCall: () => {},
  declineCall: () => {},
  People: undefined,
};

export const DmCallContext = createContext(NO_DM_CALLS);

export const useDmCall = (): DmCallContextValue => useContext(DmCallContext);
