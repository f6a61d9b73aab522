// What Back closes. Whatever opens over a page stands here while it is open; the start-up code listens to the phone's
// Back button and to the browser's history, and asks this file what to do.
import { useEffect, useEffectEvent, useState } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';

/** Returns true when it has handled the press; the next older one is asked otherwise. */
export type BackHandler = () => boolean;
/**
 * Overlays are asked before screens. A browser's Back closes them as well; what has an address of its own, such as the
 * settings over a page, it leaves by that.
 */
export type BackLayer = 'overlay' | 'addressed overlay' | 'screen';

const overlays: BackHandler[] = [];
const screens: BackHandler[] = [];
/** The overlays for which a browser tab keeps an entry in its history. */
const guarded: BackHandler[] = [];
const guardChanges = new Listeners();

function pushBackHandler(layer: BackLayer, handler: BackHandler): Release {
  const remove = push(layer === 'screen' ? screens : overlays, handler);
  if (layer !== 'overlay') return remove;
  const removeGuard = push(guarded, handler);
  guardChanges.notify();
  return () => {
    remove();
    removeGuard();
    guardChanges.notify();
  };
}

/** Lets the topmost open thing close itself; false when nothing wanted the press. */
export const runBackHandlers = (): boolean => askNewestFirst(overlays) || askNewestFirst(screens);

export const countGuarded = (): number => guarded.length;
export const runGuardedHandlers = (): boolean => askNewestFirst(guarded);
/** Calls back after every change of what is guarded. */
export const subscribeGuarded = (listener: () => void): Release => guardChanges.subscribe(listener);

/** While enabled, Back asks the handler: a phone's button always, a browser's for overlays. */
export function useAndroidBack(handler: BackHandler, enabled = true, layer: BackLayer = 'screen'): void {
  const onBack = useEffectEvent(handler);
  useEffect(() => (enabled ? pushBackHandler(layer, () => onBack()) : undefined), [enabled, layer]);
}

export interface ClosableState {
  /** Given: the caller keeps the state. */
  readonly open?: boolean | undefined;
  readonly defaultOpen?: boolean | undefined;
  readonly onOpenChange?: ((open: boolean) => void) | undefined;
}

/** The open state of an overlay that Back closes. */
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
