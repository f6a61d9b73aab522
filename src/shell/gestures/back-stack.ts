// The stack of everything that Back closes. Overlays and screens register here while they are open; the start-up code
// listens to the phone's Back button and the browser's history, and calls this module.
import { useEffect, useEffectEvent } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';

/** Returns true if it has handled the press. Otherwise the next older handler is called. */
export type BackHandler = () => boolean;
/**
 * Overlays are asked before screens. The browser's Back button closes them, too; overlays with their own URL, such as
 * the settings, are closed by navigation instead.
 */
export type BackLayer = 'overlay' | 'addressed overlay' | 'screen';

const overlays: BackHandler[] = [];
const screens: BackHandler[] = [];
/** The overlays for which a browser tab keeps a history entry. */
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

/** Closes the topmost open item; returns false if no handler wanted the press. */
export const runBackHandlers = (): boolean => askNewestFirst(overlays) || askNewestFirst(screens);

export const countGuarded = (): number => guarded.length;
export const runGuardedHandlers = (): boolean => askNewestFirst(guarded);
/** Notifies after every change of the guarded overlays. */
export const subscribeGuarded = (listener: () => void): Release => guardChanges.subscribe(listener);

/** While enabled, calls the handler on Back: always for a phone's button, for a browser's only if it is an overlay. */
export function useAndroidBack(handler: BackHandler, enabled = true, layer: BackLayer = 'screen'): void {
  const onBack = useEffectEvent(handler);
  useEffect(() => (enabled ? pushBackHandler(layer, () => onBack()) : undefined), [enabled, layer]);
}

export interface ClosableState {
  /** If set, the caller owns the state. */
  readonly open?: boolean | undefined;
  readonly defaultOpen?: boolean | undefined;
  readonly onOpenChange?: ((open: boolean) => void) | undefined;
}

function push(stack: BackHandler[], handler: BackHandler): Release {
  const entry: BackHandler = () => handler();
  stack.push(entry);
  return () => {
    const at = stack.indexOf(entry);
    if (at >= 0) stack.splice(at, 1);
  };
}

function askNewestFirst(stack: readonly BackHandler[]): boolean {
  return stack.toReversed().some((handler) => {
    try {
      return handler();
    } catch (error) {
      console.error(error); // A broken overlay must not block the Back button.
      return false;
    }
  });
}
