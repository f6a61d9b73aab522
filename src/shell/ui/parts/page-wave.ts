// The wave `page`: what people can do on the open page comes by itself, in the free moments of the browser.
import { startTransition, useEffect, useState } from 'react';
import { steadyMs, whenIdle } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { takePageParts, type LoadPart } from '#src/core/waves.ts';
import { isServerThere, serverMayBeBack } from './stale-build.ts';

/** A busy page gets it all the same. */
const MAX_WAIT_MS = 500;
/** Of work in one go, so that no frame is late. */
const SLICE_MS = 5;

let isComplete = false;
/** What begins with the wave, one after the other. */
const waiting = new Set<() => void>();

/** Started when the conversation stands. */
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
    // Without a network they come when there is one. Whoever needs another that is missing meets the failure again.
    const isOffline = missing.length > 0 && !(await isServerThere());
    if (isOffline) await serverMayBeBack();
    parts = [...(isOffline ? missing : []), ...takePageParts()];
  }
  isComplete = true;
  for (const begin of waiting) {
    await freeMoment();
    if (waiting.delete(begin)) begin();
  }
}

/** Returns those that failed. */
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

/** Calls back once, in a free moment of its own when others wait as well. */
function onPageComplete(begin: () => void): Release {
  if (isComplete) {
    begin();
    return () => {};
  }
  const own = () => begin();
  waiting.add(own);
  return () => void waiting.delete(own);
}

/** For a service that nobody needs before: it is loaded and started when the page has everything. */
export function startWithPage<Module>(load: () => Promise<Module>, start: (module: Module) => Release): Release {
  let isOver = false;
  let release: Release | undefined;
  const stopWaiting = onPageComplete(() => {
    load().then(
      (module) => {
        if (!isOver) release = start(module);
      },
      () => {}, // The page does without it until the next one opens.
    );
  });
  return () => {
    isOver = true;
    stopWaiting();
    release?.();
  };
}

/** Whether the page has all that belongs to it. */
export function useIsPageComplete(): boolean {
  const [isHere, setHere] = useState(isComplete);
  useEffect(() => (isHere ? undefined : onPageComplete(() => startTransition(() => setHere(true)))), [isHere]);
  return isHere;
}
