// The database of the phone and desktop shells. Both support the same calls.
import { nativePlugin } from '../native/native-plugin.ts';
import { getDesktopShell } from '../desktop/desktop-shell.ts';
import { DATABASE_PLUGIN } from '../names/databases.ts';

/** All strings except `tenant` are JSON. */
export interface SarvikDbBridge {
  query(payload: { tenant: string; filters: string }): Promise<{ rumors: string }>;
  event(payload: { tenant: string; rumors: string }): Promise<unknown>;
  count(payload: { tenant: string; filters: string }): Promise<{ count: number; approximate?: boolean }>;
  remove(payload: { tenant: string; filters: string }): Promise<unknown>;
  tenants(): Promise<{ tenants: string }>;
  forget(payload: { ids: string }): Promise<unknown>;
  /** Rejects in older shells. */
  usage(): Promise<{ usage: string }>;
  wipe(): Promise<unknown>;
  kvOps(payload: { ops: string }): Promise<{ results: string }>;
}

export const phoneDbBridge = (): SarvikDbBridge => nativePlugin<SarvikDbBridge>(DATABASE_PLUGIN);

export function desktopDbBridge(): SarvikDbBridge {
  const shell = getDesktopShell()?.sarvikDb;
  if (!shell?.available) throw new Error('The desktop shell has no SarvikDB store');
  const ask =
    <Answer>(operation: string) =>
    (payload: object = {}) =>
      shell.call(operation, payload) as Promise<Answer>;
  return {
    query: ask('query'),
    event: ask('event'),
    count: ask('count'),
    remove: ask('remove'),
    tenants: ask('tenants'),
    forget: ask('forget'),
    usage: ask('usage'),
    wipe: ask('wipe'),
    kvOps: ask('kvOps'),
  };
}
