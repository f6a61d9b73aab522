import type { ChatEntry } from '../../entries/types.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

/**
 * The entries of a conversation that has only messages. Each message keeps its entry, so that a new message costs
 * little even in a long list.
 */
export class ChatEntries {
  readonly #byMessage = new WeakMap<TimelineMessage, ChatEntry>();
  #messages: readonly TimelineMessage[] = [];
  #entries: readonly ChatEntry[] = [];

  of(messages: readonly TimelineMessage[]): readonly ChatEntry[] {
    // Most messages stay at their index, so only new ones cost anything.
    const entries = this.#entries.slice(0, messages.length);
    for (let index = 0; index < messages.length; index++) {
      const message = messages[index];
      if (message && message !== this.#messages[index]) entries[index] = this.#entryOf(message);
    }
    this.#messages = messages;
    this.#entries = entries;
    return entries;
  }

  #entryOf(message: TimelineMessage): ChatEntry {
    let entry = this.#byMessage.get(message);
    if (!entry) {
      entry = { type: 'chat', id: `chat:${message.id}`, createdAt: message.created_at, message };
      this.#byMessage.set(message, entry);
    }
    return entry;
  }
}
