import { useEffect, useEffectEvent, useState } from 'react';
import { sleep, steadyMs } from '#src/core/clock.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { Release } from '#src/core/contracts/release.ts';

interface DelayedJobOptions {
  /** From the last request to the run. */
  readonly delayMs: number;
  /** The console message before the error. */
  readonly failure: string;
}

const FIRST_RETRY_MS = 5_000;
const MAX_RETRY_MS = 300_000;
/** Time for React to render the changes of one job, which may cause the next. */
const SETTLE_MS = 200;

const started = new Set<DelayedJob>();

/**
 * Combines many requests into one run, never runs twice at the same time, and retries with growing pauses after a
 * failure.
 */
export class DelayedJob {
  readonly #options: DelayedJobOptions;
  #run: (() => Promise<unknown>) | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #running: Promise<void> | undefined;
  #isWanted = false;
  #failures = 0;

  constructor(options: DelayedJobOptions) {
    this.#options = options;
  }

  /** Whether there is still work to do. */
  get isOpen(): boolean {
    return this.#timer !== undefined || this.#running !== undefined;
  }

  /** Whether the last run has failed. */
  get hasFailed(): boolean {
    return this.#failures > 0;
  }

  start(run: () => Promise<unknown>): Release {
    this.#run = run;
    started.add(this);
    return () => {
      this.#run = undefined;
      started.delete(this);
      this.cancel();
    };
  }

  /** Restarts the delay with each further request. */
  request(): void {
    this.#wait(this.#options.delayMs);
  }

  /** A run that has already started continues. */
  cancel(): void {
    this.#stopWaiting();
    this.#isWanted = false;
  }

  /** Runs pending work immediately. Never rejects. */
  async finish(): Promise<void> {
    await this.#running;
    if (this.#timer !== undefined) await this.#work();
  }

  #wait(ms: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#work(), ms);
  }

  #stopWaiting(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  async #work(): Promise<void> {
    this.#stopWaiting();
    if (this.#running) {
      this.#isWanted = true;
      return;
    }
    this.#running = this.#runOnce();
    await this.#running;
    this.#running = undefined;
    if (this.#isWanted) this.request();
    this.#isWanted = false;
  }

  async #runOnce(): Promise<void> {
    try {
      await this.#run?.().catch(ignoreQueued);
      this.#failures = 0;
    } catch (error) {
      this.#fail(error);
    }
  }

  #fail(error: unknown): void {
    console.warn(this.#options.failure, error);
    if (this.#run) this.#wait(Math.min(FIRST_RETRY_MS * 2 ** this.#failures, MAX_RETRY_MS));
    this.#failures++;
  }
}

/**
 * For leaving an account: finishes all pending jobs now. Resolves to whether everything was done. `isOwed` returns true
 * while there is work that hasn't been requested from a job yet.
 */
export async function finishDelayedJobs(timeoutMs: number, isOwed: () => boolean = () => false): Promise<boolean> {
  const deadline = sleep(timeoutMs);
  const endMs = steadyMs() + timeoutMs;
  const tried = new Set<DelayedJob>();
  const next = () => [...started].filter((job) => job.isOpen && !(tried.has(job) && job.hasFailed));
  for (let jobs = next(); (jobs.length > 0 || isOwed()) && steadyMs() < endMs; jobs = next()) {
    for (const job of jobs) tried.add(job);
    await Promise.race([Promise.all(jobs.map((job) => job.finish())), deadline]);
    await sleep(SETTLE_MS);
  }
  return !isOwed() && [...started].every((job) => !job.isOpen);
}

/** The outbox delivers it. */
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
