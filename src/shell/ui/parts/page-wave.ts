// Loads the wave `page`, everything that the user can do on the open page, while the browser is idle.
import { startTransition, useEffect, useState } from 'react';
import { steadyMs, whenIdle } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { takePageParts, type LoadPart } from '#src/core/waves.ts';
import { isServerThere, serverMayBeBack } from './stale-build.ts';

/** The longest wait for an idle moment. */
const MAX_WAIT_MS = 500;
/** The longest continuous work, to avoid dropped frames. */
const SLICE_MS = 5;
/** In one idle moment. With one each, the header's buttons would appear half a second later. */
const CALLBACKS_AT_ONCE = 6;

let isComplete = false;
/** Callbacks that run when the wave has loaded, a few at a time. */
const waiting = new Set<() => void>();

/** Called when the conversation is shown. */
export function loadPageWave(): Release {
  const end = new AbortController();
  void bringParts(end.signal);
  return () => end.abort();
}

async function bringParts(end: AbortSignal): Promise<void> {
  await freeMoment();
  if (end.aborted) return;
  let parts = takePageParts();
  while (parts.length > 0) {
    const missing = await loadAll(parts);
    if (end.aborted) return;
    // Parts that failed without a network are loaded again later. Other failed parts report their error when they are
    // used.
    const isOffline = missing.length > 0 && !(await isServerThere());
    if (isOffline) await serverMayBeBack();
    parts = [...(isOffline ? missing : []), ...takePageParts()];
  }
  isComplete = true;
  let begun = 0;
  for (const begin of waiting) {
    if (begun % CALLBACKS_AT_ONCE === 0) await freeMoment();
    begun += 1;
    if (waiting.delete(begin)) begin();
  }
}

/** Returns the parts that failed. */
async function loadAll(parts: readonly LoadPart[]): Promise<LoadPart[]> {
  const loads: Promise<LoadPart | undefined>[] = [];
  let sinceMs = steadyMs();
  for (const load of parts) {
    const isMissing = () => load;
    loads.push(load().then(() => undefined, isMissing));
    if (steadyMs() - sinceMs < SLICE_MS) continue;
    await freeMoment();
    sinceMs = steadyMs();
  }
  return (await Promise.all(loads)).filter((missing) => missing !== undefined);
}

const freeMoment = () => new Promise<void>((resolve) => void whenIdle(resolve, MAX_WAIT_MS));

/** Calls back once. */
function onPageComplete(begin: () => void): Release {
  if (isComplete) {
    begin();
    return () => {};
  }
  const entry = () => begin();
  waiting.add(entry);
  return () => void waiting.delete(entry);
}

/** Loads and starts a service that isn't needed before the page is complete. */
export function startWithPage<Module>(load: () => Promise<Module>, start: (module: Module) => Release): Release {
  let isReleased = false;
  let release: Release | undefined;
  const stopWaiting = onPageComplete(() => {
    load().then(
      (module) => {
        if (!isReleased) release = start(module);
      },
      () => {}, // The service is missing until the next page load.
    );
  });
  return () => {
    isReleased = true;
    stopWaiting();
    release?.();
  };
}

/** Whether the wave `page` has loaded. */
export function useIsPageComplete(): boolean {
  const [isHere, setHere] = useState(isComplete);
  useEffect(() => (isHere ? undefined : onPageComplete(() => startTransition(() => setHere(true)))), [isHere]);
  return isHere;
}
