import { appSerialsKey } from '#src/core/names/kv-prefixes.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { list, number, object, text, valueOf } from '#src/core/shapes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { NO_SERIALS, type Serials } from './number-updates.ts';

/** Changes the serials of one app, and resolves to the result. */
export type ChangeSerials = (plan: (serials: Serials) => Serials) => Promise<Serials>;

const STORED = object({ highest: number, ids: list(text), serials: list(number) });

/**
 * Shared by all tabs, like the app's own storage. `appId` identifies the app's origin, which also depends on the
 * account.
 */
export function storedSerials(appId: string): ChangeSerials {
  const key = appSerialsKey(appId);
  // If the device can't store them, they last as long as the app runs.
  let latest = NO_SERIALS;
  return (plan) =>
    withTabLock(key, async () => {
      const { kv } = getLocalDb();
      const stored = valueOf(STORED, await kv.get(key));
      const before = stored
        ? { highest: stored.highest, byId: new Map(stored.ids.map((id, at) => [id, stored.serials[at] ?? 0])) }
        : latest;
      latest = plan(before);
      if (latest !== before) {
        const { byId, highest } = latest;
        await kv.set(key, { highest, ids: [...byId.keys()], serials: [...byId.values()] });
      }
      return latest;
    });
}
