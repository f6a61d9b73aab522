// What the program does while an account leaves, as lines of a terminal. An exit always ends with a reload, so a log is
// never cleared.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';

export type BootTone = 'ok' | 'info' | 'warn';

export interface BootLine {
  readonly id: string;
  readonly text: string;
  /** Missing while the step runs. "3/7" without a tone counts its progress. */
  readonly status?: string;
  readonly tone?: BootTone;
}

export interface ExitLog {
  readonly kind: 'logout' | 'switch';
  /** The account's public key; its static looks like no other's. */
  readonly seed: string;
  readonly log: readonly BootLine[];
}

let exitLog: ExitLog | undefined;
const changes = new Listeners();

/** The first exit keeps its log: whatever else takes part continues in the same view. */
export function startExitLog(kind: ExitLog['kind'], seed = ''): void {
  if (!exitLog) setExitLog({ kind, seed, log: [] });
}

/** Begins a step, which ends the one before. */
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
