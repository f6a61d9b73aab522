import { useEffect, useEffectEvent, useState } from 'react';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { Release } from '#src/core/contracts/release.ts';

interface DelayedJobOptions {
  /** From the last request to the run. */
  readonly delayMs: number;
  /** Stands before the error in the console. */
  readonly failure: string;
}

const FIRST_RETRY_MS = 5_000;
const MAX_RETRY_MS = 300_000;

/** Runs once for many requests, never twice at the same time, and again with growing pauses after a failure. */
export class DelayedJob {
  readonly #options: DelayedJobOptions;
  #run: (() => Promise<unknown>) | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isRunning = false;
  #isWanted = false;
  #failures = 0;

  constructor(options: DelayedJobOptions) {
    this.#options = options;
  }

  start(run: () => Promise<unknown>): Release {
    this.#run = run;
    return () => {
      this.#run = undefined;
      this.cancel();
    };
  }

  /** Each further request begins the delay anew. */
  request(): void {
    this.#wait(this.#options.delayMs);
  }

  /** A run that has begun goes on. */
  cancel(): void {
    clearTimeout(this.#timer);
    this.#isWanted = false;
  }

  #wait(ms: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#work(), ms);
  }

  async #work(): Promise<void> {
    if (this.#isRunning) {
      this.#isWanted = true;
      return;
    }
    this.#isRunning = true;
    try {
      await this.#run?.().catch(ignoreQueued);
      this.#failures = 0;
    } catch (error) {
      this.#fail(error);
    }
    this.#isRunning = false;
    if (this.#isWanted) this.request();
    this.#isWanted = false;
  }

  #fail(error: unknown): void {
    console.warn(this.#options.failure, error);
    if (this.#run) this.#wait(Math.min(FIRST_RETRY_MS * 2 ** this.#failures, MAX_RETRY_MS));
    this.#failures++;
  }
}

/** The outbox does the rest. */
function ignoreQueued(error: unknown): void {
  if (!isPublishQueuedError(error)) throw error;
}

/** A job that ends with the component. */
export function useDelayedJob(run: () => Promise<unknown>, options: DelayedJobOptions): DelayedJob {
  const [job] = useState(() => new DelayedJob(options));
  const runLatest = useEffectEvent(run);
  useEffect(() => job.start(() => runLatest()), [job]);
  return job;
}
