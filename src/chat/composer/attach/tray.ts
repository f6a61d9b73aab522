import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { ToastHandle } from '#src/shell/ui/toasts/toast.ts';
import type { TrayItem } from './types.ts';

/** The files beside one text box. They stay while the page lives, and go on their way, whatever chat is open. */
export class Tray {
  items: readonly TrayItem[] = [];
  isClosed = false;
  readonly endings = new Map<number, AbortController>();
  /** They offer to try again, and hold the only copy of a photo that was cropped. */
  readonly failures = new Set<ToastHandle>();
  readonly #changes = new Listeners();

  readonly subscribe = (listener: () => void): Release => this.#changes.subscribe(listener);

  readonly change = (update: (items: readonly TrayItem[]) => readonly TrayItem[]): void => {
    this.items = update(this.items);
    this.#changes.notify();
  };

  close(): void {
    this.isClosed = true;
    this.endings.forEach((ending) => ending.abort());
    this.failures.forEach((failure) => failure.dismiss());
  }
}

const trays = new Map<string, Tray>();

/** Of the active account. */
export function trayOf(composerKey: string): Tray {
  registerExitReset('attached files', closeTrays);
  const key = `${composerKey}@${getActivePubkey()}`;
  const tray = trays.get(key) ?? new Tray();
  trays.set(key, tray);
  return tray;
}

export function closeTrays(): void {
  trays.forEach((tray) => tray.close());
  trays.clear();
}
