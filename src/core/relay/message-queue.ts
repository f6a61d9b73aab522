/** Hands messages from whoever gets them to the one who reads them, in order. */
export class MessageQueue<Message> {
  readonly #messages: Message[] = [];
  #end: { readonly error?: unknown } | undefined;
  #wake: (() => void) | undefined;

  push(message: Message): void {
    if (this.#end) return;
    this.#messages.push(message);
    this.#wake?.();
  }

  /** The reader still gets what is here, then its loop ends; with an error, it fails. */
  finish(error?: unknown): void {
    this.#end ??= { error };
    this.#wake?.();
  }

  async *read(): AsyncGenerator<Message, void> {
    for (;;) {
      // Taken in one go: shifting a long list one by one is slow.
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
