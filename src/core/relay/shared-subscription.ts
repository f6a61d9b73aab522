import type { RelayMessage } from '../contracts/relay.ts';
import { MessageQueue } from './message-queue.ts';

/**
 * One live request with several readers. All of them must subscribe before its first message: a later one would mistake
 * the rest of an answer for the whole.
 */
export class SharedSubscription {
  readonly #subscribers = new Set<MessageQueue<RelayMessage>>();
  readonly #stop = new AbortController();
  readonly #onMessage: (message: RelayMessage) => void;
  readonly #onStarted: () => void;

  constructor(
    open: (signal: AbortSignal) => AsyncIterable<RelayMessage>,
    callbacks: {
      readonly onMessage: (message: RelayMessage) => void;
      /** No more readers can join. Called before the first message, or when the request ends without one. */
      readonly onStarted: () => void;
    },
  ) {
    this.#onMessage = callbacks.onMessage;
    this.#onStarted = callbacks.onStarted;
    void this.#pump(open(this.#stop.signal));
  }

  async *subscribe(signal?: AbortSignal): AsyncGenerator<RelayMessage, void> {
    const messages = new MessageQueue<RelayMessage>();
    const leave = () => {
      messages.finish();
      this.#subscribers.delete(messages);
      if (this.#subscribers.size > 0) return;
      this.#onStarted();
      this.#stop.abort();
    };
    this.#subscribers.add(messages);
    signal?.addEventListener('abort', leave, { once: true });
    try {
      yield* messages.read();
    } finally {
      signal?.removeEventListener('abort', leave);
      leave();
    }
  }

  async #pump(messages: AsyncIterable<RelayMessage>): Promise<void> {
    let failure: unknown;
    try {
      for await (const message of messages) {
        this.#onStarted();
        this.#onMessage(message);
        for (const subscriber of this.#subscribers) subscriber.push(message);
      }
    } catch (error) {
      failure = error;
    }
    this.#onStarted();
    for (const subscriber of this.#subscribers) subscriber.finish(failure);
  }
}
