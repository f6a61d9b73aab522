/** Determines whether an app should wait for the other participants before it starts. */
export interface RealtimeState {
  /** Whether other devices can't be reached at all. */
  readonly disabled: boolean;
  readonly joined: boolean;
  readonly failed: boolean;
  /** Whether it is known if there are other participants. */
  readonly peersLoaded: boolean;
  readonly peers: number;
  /** Whether one of them is connected. */
  readonly neighbor: boolean;
}

const SETTLE_MS = 500;
const TIMEOUT_MS = 12_000;

/** Opens when data can reach another participant, or when there is none. */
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

  /** Resolves when the gate opens, or after a time-out. */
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
