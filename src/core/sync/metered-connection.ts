import type { Release } from '../contracts/release.ts';

/** Not every browser has it. */
interface NetworkInformation extends EventTarget {
  readonly type?: string;
  readonly saveData?: boolean;
}

const METERED_TYPES = new Set(['cellular', 'bluetooth', 'wimax']);

const connection = (): NetworkInformation | undefined =>
  (globalThis.navigator as (Navigator & { readonly connection?: NetworkInformation }) | undefined)?.connection;

/** Whether data costs money here, as far as the browser tells. */
export function isMeteredConnection(): boolean {
  const { saveData = false, type = '' } = connection() ?? {};
  return saveData || METERED_TYPES.has(type);
}

export function onConnectionChange(listener: () => void): Release {
  const current = connection();
  current?.addEventListener('change', listener);
  return () => current?.removeEventListener('change', listener);
}
