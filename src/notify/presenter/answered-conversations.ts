import type { Pubkey } from '#src/core/contracts/ids.ts';
import { loadAnsweredConversations } from '#src/dm/store/conversation-list.ts';

/** Private conversations in which the account has written, so their members aren't strangers. */
export class AnsweredConversations {
  readonly #self: Pubkey;
  #keys: ReadonlySet<string> = new Set();
  #isReading = false;

  constructor(self: Pubkey) {
    this.#self = self;
  }

  has(key: string): boolean {
    return this.#keys.has(key);
  }

  async refresh(): Promise<void> {
    if (this.#isReading) return;
    this.#isReading = true;
    try {
      this.#keys = new Set(await loadAnsweredConversations(this.#self));
    } catch {
      // They still count as strangers until the next refresh.
    } finally {
      this.#isReading = false;
    }
  }
}
