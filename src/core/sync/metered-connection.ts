import type { Release } from '../contracts/release.ts';

/** Not supported by every browser. */
interface NetworkInformation extends EventTarget {
  readonly type?: string;
  readonly saveData?: boolean;
}

const METERED_TYPES = new Set(['cellular', 'bluetooth', 'wimax']);

const connection = (): NetworkInformation | undefined =>
  (globalThis.navigator as (Navigator & { readonly connection?: NetworkInformation }) | undefined)?.connection;

/** Whether the connection is metered, as far as the browser reveals it. */
export function isMeteredConnection(): boolean {
  const { saveData = false, type = '' } = connection() ?? {};
  return saveData || METERED_TYPES.has(type);
}

export function onConnectionChange(listener: () => void): Release {
  const current = connection();
  current?.addEventListener('change', listener);
  return () => current?.removeEventListener('change', listener);
}
