// What conversations know about calls between two people. `calls/direct` provides it.
import { createContext, useContext, type ComponentType } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';

export interface DmCallContextValue {
  readonly canCall: boolean;
  /** Whose call is ringing now. */
  readonly caller: Pubkey | undefined;
  /** The peer of the account's call on this device, even while it is still ringing at the peer. */
  readonly talkingWith: Pubkey | undefined;
  /** Resolves once it is known whether the call could reach the peer. */
  readonly startCall: (peer: Pubkey) => Promise<void>;
  readonly acceptCall: () => void;
  readonly declineCall: () => void;
  /** Renders who is in the conversation's call, or is calling. */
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
