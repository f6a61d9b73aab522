// What Back closes. Whatever opens over a page stands here while it is open; the start-up code listens to the phone's
// Back button and to the browser's history, and asks this file what to do.
import { useEffect, useEffectEvent, useState } from 'react';
import type { Release } from '#src/core/contracts/release.ts';

/** Returns true when it has handled the press; the next older one is asked otherwise. */
export type BackHandler = () => boolean;
/** Overlays are asked before screens. */
export type BackLayer = 'overlay' | 'screen';

const stacks: Readonly<Record<BackLayer, BackHandler[]>> = { overlay: [], screen: [] };
/** Closables for which a browser tab keeps a history entry, so that its Back closes them too. */
const guards: BackHandler[] = [];
const guardListeners = new Set<() => void>();

/** The newest handler is asked first. */
export function pushBackHandler(layer: BackLayer, handler: BackHandler): Release {
  return push(stacks[layer], handler);
}

/** Lets the topmost open thing close itself; false when nothing wanted the press. */
export const runBackHandlers = (): boolean => askNewestFirst(stacks.overlay) || askNewestFirst(stacks.screen);

export function pushBackGuard(handler: BackHandler): Release {
  const remove = push(guards, handler);
  notifyGuardListeners();
  return () => {
    remove();
    notifyGuardListeners();
  };
}

export const hasBackGuards = (): boolean => guards.length > 0;
export const runBackGuards = (): boolean => askNewestFirst(guards);

/** Calls back after every change of the guards. */
export function subscribeBackGuards(listener: () => void): Release {
  const own = () => listener();
  guardListeners.add(own);
  return () => void guardListeners.delete(own);
}

/** On phones: while enabled, Back asks the handler. */
export function useAndroidBack(handler: BackHandler, enabled = true, layer: BackLayer = 'screen'): void {
  const onBack = useEffectEvent(handler);
  useEffect(() => (enabled ? pushBackHandler(layer, () => onBack()) : undefined), [enabled, layer]);
}

/** On phones and in a browser tab: for what covers the whole page, such as viewers and sheets. */
export function useOverlayBackHandler(handler: BackHandler, enabled = true): void {
  const onBack = useEffectEvent(handler);
  useAndroidBack(handler, enabled, 'overlay');
  useEffect(() => (enabled ? pushBackGuard(() => onBack()) : undefined), [enabled]);
}

export interface ClosableState {
  /** Given: the caller keeps the state. */
  readonly open?: boolean | undefined;
  readonly defaultOpen?: boolean | undefined;
  readonly onOpenChange?: ((open: boolean) => void) | undefined;
}

/** The open state of an overlay that the phone's Back button closes. */
export function useBackClosableState({ open: given, defaultOpen = false, onOpenChange }: ClosableState) {
  const [own, setOwn] = useState(defaultOpen);
  const open = given ?? own;
  const change = (next: boolean) => {
    if (given === undefined) setOwn(next);
    onOpenChange?.(next);
  };
  const close = () => {
    change(false);
    return true;
  };
  useAndroidBack(close, open, 'overlay');
  return { open, onOpenChange: change };
}

function push(stack: BackHandler[], handler: BackHandler): Release {
  const own: BackHandler = () => handler();
  stack.push(own);
  return () => {
    const at = stack.indexOf(own);
    if (at >= 0) stack.splice(at, 1);
  };
}

function askNewestFirst(stack: readonly BackHandler[]): boolean {
  return stack.toReversed().some((handler) => {
    try {
      return handler();
    } catch (error) {
      console.error(error); // A broken overlay must not lock the person in.
      return false;
    }
  });
}

function notifyGuardListeners(): void {
  for (const listener of guardListeners) listener();
}
