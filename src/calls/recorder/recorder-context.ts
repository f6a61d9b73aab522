import { createContext, useContext } from 'react';

export type RecorderStatus = 'idle' | 'starting' | 'recording' | 'saving';

export interface CallRecorderValue {
  readonly available: boolean;
  readonly status: RecorderStatus;
  /** By the device's clock. */
  readonly startedAtMs: number | undefined;
  /** The public keys of the people being recorded, in both modes. */
  readonly capturing: ReadonlySet<string>;
  readonly openDialog: () => void;
  readonly stop: () => void;
}

export const CallRecorderContext = createContext<CallRecorderValue>({
  available: false,
  status: 'idle',
  startedAtMs: undefined,
  capturing: new Set(),
  openDialog: () => {},
  stop: () => {},
});
export const useCallRecorder = (): CallRecorderValue => useContext(CallRecorderContext);
