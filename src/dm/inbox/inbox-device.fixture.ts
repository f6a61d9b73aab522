// For tests: a device that receives an account's private messages. Each import after `vi.resetModules` is a separate
// device.
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { startSync } from '#src/core/sync/sync-scheduler.ts';
import { dmWireInputs } from '#src/core/wire/room-inputs.ts';
import { startWire } from '#src/core/wire/start-wire.ts';
import { setWireInputs } from '#src/core/wire/wire-inputs.ts';
import { closeConnections, Person } from '../person.fixture.ts';
import { queryDm17Conversation } from '../store/conversation-rows.ts';
import { walkDmHistory } from './history-topic.ts';
import { scanDm17Inbox } from './scan-inbox.ts';
import { readInbox, watchDmInbox } from './watch-inbox.ts';

export class InboxDevice {
  readonly #owner: Person;
  #releases: readonly Release[] = [];

  constructor(secretKey: Uint8Array, relays: readonly RelayUrl[]) {
    this.#owner = new Person(relays, secretKey);
  }

  get isOpen(): boolean {
    return this.#releases.length > 0;
  }

  /** Opens the page of private messages. */
  open(): void {
    // With the secret key itself, each wrap would need a new conversation key, which is slow.
    const context = this.#owner.context(undefined, { openSecretKey: undefined });
    markBootSettled();
    setWireInputs('test', dmWireInputs(context.self, context.relays, []));
    void scanDm17Inbox(context, { interactive: true });
    this.#releases = [
      readInbox(),
      startSync(),
      watchDmInbox(context),
      startWire({ nostr: context.nostr, eventStore: getEventStore() }),
      walkDmHistory(context),
    ];
  }

  /** Clears what is in memory and keeps what is stored. */
  async close(): Promise<void> {
    for (const release of this.#releases) release();
    this.#releases = [];
    await closeConnections();
    await runExitResets();
    clearFoldCache();
    resetKvPrefixMaps();
  }

  async count(peer: Pubkey): Promise<number> {
    return (await queryDm17Conversation(this.#owner.pubkey, [peer], {})).length;
  }
}
