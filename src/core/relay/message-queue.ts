/** An asynchronous queue: messages are read in the order in which they were pushed. */
export class MessageQueue<Message> {
  readonly #messages: Message[] = [];
  #end: { readonly error?: unknown } | undefined;
  #wake: (() => void) | undefined;

  push(message: Message): void {
    if (this.#end) return;
    this.#messages.push(message);
    this.#wake?.();
  }

  /** The reader still gets the queued messages. Then its loop ends, or throws if there is an error. */
  finish(error?: unknown): void {
    this.#end ??= { error };
    this.#wake?.();
  }

  async *read(): AsyncGenerator<Message, void> {
    for (;;) {
      // Taken all at once, because shifting a long array item by item is slow.
      for (const message of this.#messages.splice(0)) yield message;
      if (this.#messages.length > 0) continue;
      if (this.#end) break;
      await new Promise<void>((resolve) => {
        this.#wake = resolve;
      });
    }
    if (this.#end.error !== undefined) throw this.#end.error;
  }
}
