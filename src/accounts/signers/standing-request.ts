const FIRST_PAUSE_MS = 15_000;
/** The user may be waiting for the signer. */
const MAX_PAUSE_MS = 120_000;

/** A request that a relay should keep open. It is sent again when the relay closes it or doesn't answer. */
export class StandingRequest {
  readonly #send: () => void;
  #pauseMs = FIRST_PAUSE_MS;
  #next: ReturnType<typeof setTimeout> | undefined;
  #isBroken = false;

  constructor(send: () => void) {
    this.#send = send;
  }

  /** Call it for each new connection. */
  begin(): void {
    this.#pauseMs = FIRST_PAUSE_MS;
    this.#isBroken = false;
    this.#ask();
  }

  /**
   * The relay has answered the request. Returns whether it was interrupted before, so that events may have been missed.
   */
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
