/** What decides whether it is worth waiting for the others before an app starts. */
export interface RealtimeState {
  /** There is no way to them. */
  readonly disabled: boolean;
  readonly joined: boolean;
  readonly failed: boolean;
  /** It is known whether there are others. */
  readonly peersLoaded: boolean;
  readonly peers: number;
  /** One of them can be reached. */
  readonly neighbor: boolean;
}

const SETTLE_MS = 500;
const TIMEOUT_MS = 12_000;

/** Opens when data reach somebody, or when nobody is there. */
export class RealtimeReadyGate {
  #state: RealtimeState = {
    disabled: false,
    joined: false,
    failed: false,
    peersLoaded: false,
    peers: 0,
    neighbor: false,
  };
  #isSettled = false;
  #settling: ReturnType<typeof setTimeout> | undefined;
  readonly #waiting = new Set<() => void>();

  get isOpen(): boolean {
    const { disabled, failed, joined, neighbor, peers, peersLoaded } = this.#state;
    return disabled || failed || (joined && peersLoaded && (peers === 0 || (neighbor && this.#isSettled)));
  }

  set(change: Partial<RealtimeState>): void {
    const before = this.#state;
    this.#state = { ...before, ...change };
    if (before.joined && !this.#state.joined) {
      this.#isSettled = false;
      clearTimeout(this.#settling);
      this.#settling = undefined;
    }
    if (!before.neighbor && this.#state.neighbor && !this.#isSettled) {
      this.#settling ??= setTimeout(() => {
        this.#settling = undefined;
        this.#isSettled = true;
        this.#release();
      }, SETTLE_MS);
    }
    this.#release();
  }

  /** Resolves when it opens, or when that takes too long. */
  whenReady(): Promise<void> {
    if (this.isOpen) return Promise.resolve();
    return new Promise((resolve) => {
      const done = () => {
        clearTimeout(timer);
        this.#waiting.delete(done);
        resolve();
      };
      const timer = setTimeout(done, TIMEOUT_MS);
      this.#waiting.add(done);
    });
  }

  #release(): void {
    if (this.isOpen) for (const done of this.#waiting) done();
  }
}
