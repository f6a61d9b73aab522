const FIRST_PAUSE_MS = 15_000;
/** A person may be waiting for the signer. */
const MAX_PAUSE_MS = 120_000;

/** A request that a relay shall keep open. It is made again when the relay has closed it, or says nothing to it. */
export class StandingRequest {
  readonly #send: () => void;
  #pauseMs = FIRST_PAUSE_MS;
  #next: ReturnType<typeof setTimeout> | undefined;
  #isBroken = false;

  constructor(send: () => void) {
    this.#send = send;
  }

  /** On a new connection. */
  begin(): void {
    this.#pauseMs = FIRST_PAUSE_MS;
    this.#isBroken = false;
    this.#ask();
  }

  /** The relay has taken the request. Returns whether it was broken off before, so that something may have been missed. */
  confirm(): boolean {
    const wasBroken = this.#isBroken;
    this.#isBroken = false;
    clearTimeout(this.#next);
    this.#next = undefined;
    return wasBroken;
  }

  closed(): void {
    this.#isBroken = true;
    this.#next ??= this.#askLater();
  }

  end(): void {
    clearTimeout(this.#next);
  }

  #ask(): void {
    clearTimeout(this.#next);
    this.#next = this.#askLater();
    this.#send();
  }

  #askLater(): ReturnType<typeof setTimeout> {
    return setTimeout(() => {
      this.#isBroken = true;
      this.#pauseMs = Math.min(this.#pauseMs * 2, MAX_PAUSE_MS);
      this.#ask();
    }, this.#pauseMs);
  }
}
