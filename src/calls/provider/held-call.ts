// The device's single call and where it is shown. Its room (`ongoing-call.tsx`) and its actions (`call-controls.ts`)
// are loaded later.
import { createContext, useContext } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { ActiveCall, CallSummary } from '../types.ts';

export interface HeldCall {
  readonly activeCall: ActiveCall | undefined;
  readonly exiting: boolean;
  readonly stageOpen: boolean;
  readonly floatingHidden: boolean;
  readonly callBarHeight: number;
  readonly barSlots: readonly HTMLElement[];
  /** The newest slot contains the stage. */
  readonly stageSlots: readonly HTMLElement[];
  /** The elements of the small floating window, for when no page shows the call. */
  readonly desktop?: HTMLElement | undefined;
  readonly mobile?: HTMLElement | undefined;
  readonly focusActiveCall: (() => void) | undefined;
  readonly summary?: CallSummary | undefined;
}

export type HeldCallStore = ReturnType<typeof createHeldCall>;

export function createHeldCall() {
  let held: HeldCall = {
    activeCall: undefined,
    exiting: false,
    stageOpen: false,
    floatingHidden: false,
    callBarHeight: 0,
    barSlots: [],
    stageSlots: [],
    focusActiveCall: undefined,
  };
  const changes = new Listeners();
  const update = (next: Partial<HeldCall>) => {
    held = merge(held, next);
    changes.notify();
  };
  const offerSlot = (name: 'barSlots' | 'stageSlots', element: HTMLElement): Release => {
    const others = () => held[name].filter((each) => each !== element);
    update({ [name]: [...others(), element] });
    return () => update({ [name]: others() });
  };
  return {
    held: () => held,
    subscribe: (listener: () => void) => changes.subscribe(listener),
    update,
    /** Without a fade-out, because the call's view is already gone. */
    end: () => update({ activeCall: undefined, exiting: false }),
    registerCallBarSlot: (element: HTMLElement) => offerSlot('barSlots', element),
    registerCallStageSlot: (element: HTMLElement) => {
      update({ floatingHidden: false });
      return offerSlot('stageSlots', element);
    },
  };
}

/** Returns the same object if nothing has changed. */
export function merge<State extends object>(now: State, next: Partial<State>): State {
  const isSame = Object.entries(next).every(([name, value]) => value === now[name as keyof State]);
  return isSame ? now : { ...now, ...next };
}

export const HeldCallContext = createContext<HeldCallStore | undefined>(undefined);

export function useHeldCallStore(): HeldCallStore {
  const store = useContext(HeldCallContext);
  if (!store) throw new Error('calls must be used within a CallProvider');
  return store;
}
