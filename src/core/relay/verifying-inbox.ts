import type { NostrEvent } from '../contracts/events.ts';
import { mapInSlices } from './in-slices.ts';
import type { RelayFrame } from './relay-frames.ts';
import { eventIdMatches } from './signature-engine.ts';
import { verifyEvents, type BatchVerifier } from './verify-events.ts';

export interface VerifyingInboxOptions {
  /** Events whose signature needn't be verified. */
  readonly skipVerify?: (event: NostrEvent) => boolean;
  /** Subscriptions whose readers check the ids of such events themselves. */
  readonly skipIds?: (subscriptionId: string) => boolean;
  readonly ecVerify?: BatchVerifier;
  /** An event has the wrong id or signature. */
  readonly onForged?: (event: NostrEvent) => void;
}

/**
 * Passes on only events with a valid id and signature, except for what the options leave to the readers. While one batch
 * is being verified, the next one collects. Events and the frames that end them (EOSE, CLOSED) stay in order; everything
 * else overtakes them.
 */
export class VerifyingInbox {
  readonly #dispatch: (frame: RelayFrame) => void;
  readonly #options: VerifyingInboxOptions;
  #waiting: RelayFrame[] = [];
  #draining = false;

  constructor(dispatch: (frame: RelayFrame) => void, options: VerifyingInboxOptions = {}) {
    this.#dispatch = dispatch;
    this.#options = options;
  }

  get busy(): boolean {
    return this.#draining || this.#waiting.length > 0;
  }

  push(frame: RelayFrame): void {
    if (frame[0] !== 'EVENT' && frame[0] !== 'EOSE' && frame[0] !== 'CLOSED') {
      this.#deliver(frame);
      return;
    }
    this.#waiting.push(frame);
    if (!this.#draining) void this.#drain();
  }

  async #drain(): Promise<void> {
    this.#draining = true;
    while (this.#waiting.length > 0) {
      const round = this.#waiting;
      this.#waiting = [];
      const valid = await this.#validEvents(round);
      for (const frame of round) {
        // The end of an answer must always arrive, even if its events are invalid.
        if (frame[0] !== 'EVENT' || valid?.has(frame[2])) this.#deliver(frame);
        else if (valid) this.#options.onForged?.(frame[2]);
      }
    }
    this.#draining = false;
  }

  /** `undefined` if they couldn't be verified. */
  async #validEvents(frames: readonly RelayFrame[]): Promise<ReadonlySet<NostrEvent> | undefined> {
    const { skipIds, skipVerify, ecVerify } = this.#options;
    const received = frames.filter((frame) => frame[0] === 'EVENT');
    try {
      const skipped = received.filter(([, , event]) => skipVerify?.(event));
      const others = received.flatMap(([, , event]) => (skipVerify?.(event) ? [] : event));
      const idsMatch = await mapInSlices(skipped, ([, name, event]) => skipIds?.(name) || eventIdMatches(event));
      const verdicts = others.length > 0 ? await verifyEvents(others, ecVerify) : [];
      const valid = skipped.flatMap(([, , event], i) => (idsMatch[i] ? event : []));
      return new Set([...valid, ...others.filter((_, i) => verdicts[i])]);
    } catch {
      return undefined;
    }
  }

  #deliver(frame: RelayFrame): void {
    try {
      this.#dispatch(frame);
    } catch {
      // An error in one reader must not keep events from the others.
    }
  }
}
