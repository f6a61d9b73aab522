import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { ToastHandle } from '#src/shell/ui/toasts/toast.ts';
import type { TrayItem } from './types.ts';

/** The items of a tray until the stored draft has been read. */
export const NOT_READ: readonly TrayItem[] = [];

/**
 * The files attached in one composer. They are kept until the page closes, and uploads continue when another chat is
 * opened.
 */
export class Tray {
  items = NOT_READ;
  isClosed = false;
  readonly endings = new Map<number, AbortController>();
  /** These toasts offer to retry, and hold the only copy of a cropped photo. */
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

/** Each account has its own tray per composer. */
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
