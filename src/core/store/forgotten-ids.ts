// Which events were forgotten for good. Every write asks, and few events are ever forgotten, so that their ids stay in
// memory; the tabs tell each other of further ones.
import { FORGOTTEN_IDS_CHANNEL } from '../names/databases.ts';
import { openTabChannel } from './tab-channel.ts';

interface ForgottenIdsSetup {
  readonly readStored: () => Promise<readonly string[]>;
  /** Another tab has forgotten them, and this one may have stored them since. */
  readonly onForgottenElsewhere: (ids: readonly string[]) => void;
}

export class ForgottenIds {
  readonly #setup: ForgottenIdsSetup;
  /** Opened before the ids are read, so that none is missed between. */
  readonly #channel: BroadcastChannel | undefined;
  /** Since this tab was opened. */
  readonly #recent = new Set<string>();
  #stored: Promise<ReadonlySet<string>> | undefined;

  constructor(setup: ForgottenIdsSetup) {
    this.#setup = setup;
    this.#channel = openTabChannel<readonly string[]>(FORGOTTEN_IDS_CHANNEL, (ids) => {
      this.#note(ids);
      setup.onForgottenElsewhere(ids);
    });
  }

  /** From now on `among` names them. `store` keeps them for later visits. */
  async add(ids: readonly string[], store: () => Promise<void>): Promise<void> {
    this.#note(ids);
    await store();
    // Only now, since a tab that opens later finds them stored.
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
      // Without a database nothing is written either; the next write asks again.
      this.#stored = undefined;
      return new Set();
    } finally {
      // Nobody tells this tab what others forget.
      if (!this.#channel) this.#stored = undefined;
    }
  }
}
