import type { Release } from '../contracts/release.ts';

/** What wants a topic to be current: something on the screen, something behind it, or a guess about what comes next. */
export type SyncPriority = 'visible' | 'background' | 'prefetch';

export interface SyncRun {
  readonly topic: string;
  /** The job ends when this does. */
  readonly signal: AbortSignal;
}

/** How often the topics of one prefix run, and what they do. */
export interface SyncTopicPolicy {
  /** From one success to the next run. */
  readonly minIntervalMs: number;
  /** A wanted topic runs again when its last success is this old. */
  readonly staleAfterMs: number;
  readonly handler: (run: SyncRun) => Promise<unknown>;
  /** The part of the time, between 0 and 1, that all topics of the prefix together may spend running. */
  readonly dutyCycle?: number;
  /** Never on a connection that costs by volume. */
  readonly unmeteredOnly?: boolean;
}

export interface SyncTopicState {
  readonly status: 'idle' | 'pending' | 'settled' | 'error';
  /** Of the last success, in milliseconds by this device's clock. */
  readonly lastSyncedAt?: number;
}

/** A condition under which nothing runs. */
export interface SyncPause {
  readonly isActive: () => boolean;
  readonly onChange: (listener: () => void) => Release;
}
