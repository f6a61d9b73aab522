// The events that were deleted permanently. Every write checks them and there are only few, so their ids stay in
// memory. Tabs notify each other of further ones.
import { FORGOTTEN_IDS_CHANNEL } from '../names/databases.ts';
import { openTabChannel } from './tab-channel.ts';

interface ForgottenIdsSetup {
  readonly readStored: () => Promise<readonly string[]>;
  /** Another tab has deleted them, and this one may have stored them since. */
  readonly onForgottenElsewhere: (ids: readonly string[]) => void;
}

export class ForgottenIds {
  readonly #setup: ForgottenIdsSetup;
  /** Opened before the ids are read, so that none is missed in between. */
  readonly #channel: BroadcastChannel | undefined;
  /** Ids added since this tab was opened. */
  readonly #recent = new Set<string>();
  #stored: Promise<ReadonlySet<string>> | undefined;

  constructor(setup: ForgottenIdsSetup) {
    this.#setup = setup;
    this.#channel = openTabChannel<readonly string[]>(FORGOTTEN_IDS_CHANNEL, (ids) => {
      this.#note(ids);
      setup.onForgottenElsewhere(ids);
    });
  }

  /** From now on `among` includes these ids. `store` keeps them for later visits. */
  async add(ids: readonly string[], store: () => Promise<void>): Promise<void> {
    this.#note(ids);
    await store();
    // Posted after storing, so that a tab opened in between finds the ids in storage.
    this.#channel?.postMessage(ids);
  }

  async among(ids: readonly string[]): Promise<ReadonlySet<string>> {
    const stored = await this.#load();
    return new Set(ids.filter((id) => this.#recent.has(id) || stored.has(id)));
  }

  close(): void {
    this.#channel?.close();
  }

  #note(ids: readonly string[]): void {
    for (const id of ids) this.#recent.add(id);
  }

  async #load(): Promise<ReadonlySet<string>> {
    const reading = (this.#stored ??= this.#setup.readStored().then((ids) => new Set(ids)));
    try {
      return await reading;
    } catch {
      // Without a database nothing is written either. The next write tries again.
      this.#stored = undefined;
      return new Set();
    } finally {
      // Without a channel this tab isn't notified of other tabs' deletions, so it reads them each time.
      if (!this.#channel) this.#stored = undefined;
    }
  }
}
