const MAX_IDS = 20_000;

/** The ids written last: a relay sends many events again that are stored already. */
export class WrittenIdSet {
  readonly #ids = new Set<string>();

  has(id: string): boolean {
    return this.#ids.has(id);
  }

  add(id: string): void {
    if (this.#ids.has(id)) return;
    if (this.#ids.size >= MAX_IDS) {
      const [earliest] = this.#ids;
      if (earliest !== undefined) this.#ids.delete(earliest);
    }
    this.#ids.add(id);
  }

  clear(): void {
    this.#ids.clear();
  }
}
