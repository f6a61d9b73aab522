import type { Release } from '../contracts/release.ts';
import { KV_CHANGES_CHANNEL } from '../names/databases.ts';
import { Listeners } from '../listeners.ts';
import { openTabChannel } from './tab-channel.ts';

/** Notifies other tabs of changed keys. Values aren't sent, since some of them are secrets. */
export class KvChanges {
  readonly #heard = new Listeners<[keys: readonly string[]]>();
  #channel = openTabChannel<readonly string[]>(KV_CHANGES_CHANNEL, (keys) => this.#heard.notify(keys));

  /** Call it after the values are stored, because other tabs then read them. */
  announce(keys: readonly string[]): void {
    if (keys.length > 0) this.#channel?.postMessage(keys);
  }

  watch(prefix: string, listener: (keys: readonly string[]) => void): Release {
    return this.#heard.subscribe((keys) => {
      const watched = keys.filter((key) => key.startsWith(prefix));
      if (watched.length > 0) listener(watched);
    });
  }

  close(): void {
    this.#channel?.close();
    this.#channel = undefined;
  }
}
