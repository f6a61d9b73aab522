import type { RelayClient, RequestOptions } from '../contracts/relay.ts';
import { abortable } from './abortable.ts';
import { limitedRelay } from './limited-relay.ts';

interface Place {
  uses: number;
  idleTimer?: ReturnType<typeof setTimeout>;
}

/** Browsers refuse further sockets after some hundred per page, and a single message can name that many relays. */
const MAX_PLACES = 12;
const IDLE_MS = 15_000;

/**
 * Relays that are only used for a moment. A few are connected at a time: others wait for a free slot, and idle ones are
 * disconnected.
 */
export class GuestRelays {
  readonly #places = new Map<string, Place>();
  readonly #waiting = new Set<() => void>();
  readonly #open: (url: string) => RelayClient;
  readonly #close: (url: string) => void;

  constructor(open: (url: string) => RelayClient, close: (url: string) => void) {
    this.#open = open;
    this.#close = close;
  }

  /** For a relay that is already connected for another purpose, so that it needs no slot. */
  readonly limit = limitedRelay;

  relay(url: string): RelayClient {
    const enter = async (options?: RequestOptions) => {
      await this.#enter(url, options?.signal);
      return this.#open(url);
    };
    const leave = () => this.#leave(url);
    const visit = async <Answer>(options: RequestOptions | undefined, ask: (relay: RelayClient) => Promise<Answer>) => {
      const relay = await enter(options);
      return ask(relay).finally(leave);
    };
    return limitedRelay({
      query: (filters, options) => visit(options, (relay) => relay.query(filters, options)),
      queryStrict: (filters, options) => visit(options, (relay) => relay.queryStrict(filters, options)),
      event: (event, options) => visit(options, (relay) => relay.event(event, options)),
      async *req(filters, options) {
        const relay = await enter(options);
        try {
          yield* relay.req(filters, options);
        } finally {
          leave();
        }
      },
    });
  }

  async #enter(url: string, signal: AbortSignal | undefined): Promise<void> {
    while (!this.#places.has(url) && !this.#makeRoom()) await this.#waitForRoom(signal);
    const place = this.#places.get(url) ?? { uses: 0 };
    this.#places.set(url, place);
    clearTimeout(place.idleTimer);
    place.uses++;
  }

  #leave(url: string): void {
    const place = this.#places.get(url);
    if (!place || --place.uses > 0) return;
    if (this.#waiting.size > 0) this.#end(url);
    else place.idleTimer = setTimeout(() => this.#end(url), IDLE_MS);
  }

  /** The relay is now used normally: its slot becomes free, and its connection stays open. */
  forget(url: string): void {
    clearTimeout(this.#places.get(url)?.idleTimer);
    if (this.#places.delete(url)) this.#callNext();
  }

  clear(): void {
    for (const url of this.#places.keys()) this.forget(url);
  }

  #makeRoom(): boolean {
    if (this.#places.size < MAX_PLACES) return true;
    const idle = [...this.#places].find(([, { uses }]) => uses === 0);
    if (idle) this.#end(idle[0]);
    return idle !== undefined;
  }

  async #waitForRoom(signal: AbortSignal | undefined): Promise<void> {
    let call = () => {};
    const room = new Promise<void>((resolve) => {
      call = resolve;
      this.#waiting.add(call);
    });
    try {
      await abortable(room, signal);
    } catch (error) {
      // If the caller aborts just when its turn comes, the next one gets the slot.
      if (!this.#waiting.delete(call)) this.#callNext();
      throw error;
    }
  }

  #end(url: string): void {
    this.#close(url);
    this.forget(url);
  }

  #callNext(): void {
    const [next] = this.#waiting;
    if (!next) return;
    this.#waiting.delete(next);
    next();
  }
}
