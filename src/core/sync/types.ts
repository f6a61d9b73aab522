import type { Release } from '../contracts/release.ts';

/** Who needs the topic: something on the screen, something in the background, or a guess about what comes next. */
export type SyncPriority = 'visible' | 'background' | 'prefetch';

export interface SyncRun {
  readonly topic: string;
  /** The job must end when this is aborted. */
  readonly signal: AbortSignal;
}

/** How often the topics with one prefix run, and what they do. */
export interface SyncTopicPolicy {
  /** From a success to the next run. */
  readonly minIntervalMs: number;
  /** A wanted topic runs again when its last success is this old. */
  readonly staleAfterMs: number;
  readonly handler: (run: SyncRun) => Promise<unknown>;
  /** The share of the time, between 0 and 1, that all topics with the prefix may run in total. */
  readonly dutyCycle?: number;
  /** Never on a metered connection. */
  readonly unmeteredOnly?: boolean;
}

export interface SyncTopicState {
  readonly status: 'idle' | 'pending' | 'settled' | 'error';
  /** The last success, in milliseconds of the device clock. */
  readonly lastSyncedAt?: number;
}

/** While such a condition is active, no topic runs. */
export interface SyncPause {
  readonly isActive: () => boolean;
  readonly onChange: (listener: () => void) => Release;
}
