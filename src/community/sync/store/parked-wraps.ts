// Stores wraps that arrived before their keys. A channel loads its own once it knows its streams.
import { steadyMs, nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { parkedSignatureKey } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { STORE_TENANTS } from '#src/core/store/tenants.ts';
import { EPHEMERAL_STREAM_WRAP_KIND, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';

const WRAP_KINDS = [STREAM_WRAP_KIND, EPHEMERAL_STREAM_WRAP_KIND];
const MAX_LOADED = 1000;
const MAX_AGE_SECS = 1_209_600;
const CLEANUP_INTERVAL_MS = 300_000;

/**
 * Cached, because every opened channel asks for it and there usually are none. `undefined` until the store has been
 * queried.
 */
let isEmpty: boolean | undefined;
let cleanedMs = -Infinity;

const park = () => getLocalDb().tenant(STORE_TENANTS.t2Park);

/** Rejects if not all of them could be stored. */
export async function parkWraps(events: readonly NostrEvent[]): Promise<void> {
  if (events.length === 0) return;
  isEmpty = false;
  const { kv } = getLocalDb();
  // Stores the signature first, because wraps of restricted streams are useless without it.
  await Promise.all(
    events.map(async ({ sig, ...event }) => {
      await kv.set(parkedSignatureKey(event.id), sig);
      await park().event(event);
    }),
  );
}

/** The parked wraps of these streams. Empty if the store can't be read. */
export async function loadParkedWraps(authors: readonly Pubkey[]): Promise<NostrEvent[]> {
  if (authors.length === 0 || isEmpty) return [];
  try {
    if (isEmpty === undefined) {
      const [first] = await park().query([{ kinds: WRAP_KINDS, limit: 1 }]);
      // Some may have been parked during the query.
      isEmpty ??= first === undefined;
      if (isEmpty) return [];
    }
    if (steadyMs() - cleanedMs >= CLEANUP_INTERVAL_MS) {
      cleanedMs = steadyMs();
      void removeOldWraps().catch(() => {}); // The next cleanup finds them again.
    }
    const wraps = await park().query([{ kinds: WRAP_KINDS, authors, limit: MAX_LOADED }]);
    const { kv } = getLocalDb();
    return await Promise.all(
      wraps.map(async (wrap) => {
        const sig = await kv.get(parkedSignatureKey(wrap.id));
        return { ...wrap, sig: typeof sig === 'string' ? sig : '' };
      }),
    );
  } catch {
    return [];
  }
}

export async function removeParkedWraps(ids: readonly string[]): Promise<void> {
  if (ids.length === 0) return;
  const { kv } = getLocalDb();
  await Promise.all([park().remove([{ ids }]), ...ids.map((id) => kv.delete(parkedSignatureKey(id)))]);
}

export function resetParkedWraps(): void {
  isEmpty = undefined;
  cleanedMs = -Infinity;
}

async function removeOldWraps(): Promise<void> {
  const old = await park().query([{ kinds: WRAP_KINDS, until: nowSeconds() - MAX_AGE_SECS }]);
  await removeParkedWraps(old.map(({ id }) => id));
}
