// The steps of signing out or switching accounts, shown as terminal lines. This always ends with a reload, so the log
// is never cleared.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';

export type BootTone = 'ok' | 'info' | 'warn';

export interface BootLine {
  readonly id: string;
  readonly text: string;
  /** Undefined while the step is running. "3/7" without a tone shows progress. */
  readonly status?: string;
  readonly tone?: BootTone;
}

export interface ExitLog {
  readonly kind: 'logout' | 'switch';
  /** The account's public key, which seeds the background noise. */
  readonly seed: string;
  readonly log: readonly BootLine[];
}

let exitLog: ExitLog | undefined;
const changes = new Listeners();

/** Does nothing if a log exists: further participants add to the same one. */
export function startExitLog(kind: ExitLog['kind'], seed = ''): void {
  if (!exitLog) setExitLog({ kind, seed, log: [] });
}

/** Starts a step and completes the previous one. */
export function addExitLogLine(id: string, text: string): void {
  if (exitLog) setExitLog({ ...exitLog, log: [...settled(exitLog.log), { id, text }] });
}

export function finishExitLog(text: string): void {
  if (exitLog)
    setExitLog({ ...exitLog, log: [...settled(exitLog.log), { id: 'done', text, status: 'OK', tone: 'ok' }] });
}

export const useExitLog = (): ExitLog | undefined =>
  useSyncExternalStore(
    subscribe,
    () => exitLog,
    () => undefined,
  );

const settled = (log: readonly BootLine[]): BootLine[] =>
  log.map((line) => (line.status === undefined ? { ...line, status: 'OK', tone: 'ok' } : line));

function setExitLog(next: ExitLog): void {
  exitLog = next;
  changes.notify();
}

const subscribe = (listener: () => void): Release => changes.subscribe(listener);
