// Founding a root can take a thousand events, and the page may be closed meanwhile. So each event is stored before it
// is sent. When continuing, only events that no relay has accepted are sent, and they stay identical.
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { foundingWrapsPrefix } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';

interface KeptWrap {
  readonly wrap: NostrEvent;
  readonly isSent: boolean;
}

/** Resolves to the wrap of a rumor once a relay has accepted it, or to `undefined` if none does. */
export type SendWrap = (
  rumorId: EventId,
  make: () => Promise<NostrEvent>,
  send: (wrap: NostrEvent) => Promise<boolean>,
) => Promise<NostrEvent | undefined>;

/** Readers check this far back for late events. Older ones get a new date and therefore a new wrap. */
const LASTING_SECS = 1_800;

/** For rumors that needn't be stored. */
export const sendNewWrap: SendWrap = async (_, make, send) => {
  const wrap = await make();
  return (await send(wrap)) ? wrap : undefined;
};

/** `founding`: the commitment to the new root. Deletes events stored for any other root. */
export async function keepWrapsOf(communityId: CommunityId, founding: Hex64): Promise<SendWrap> {
  const { kv } = getLocalDb();
  const prefix = `${foundingWrapsPrefix(communityId)}${founding}:`;
  const stored = await kv.list({ prefix: foundingWrapsPrefix(communityId) }).catch(() => []);
  const [own, others] = [true, false].map((isOwn) => stored.filter(({ key }) => key.startsWith(prefix) === isOwn));
  for (const { key } of others!) void kv.delete(key).catch(() => {});
  const kept = new Map(own!.map(({ key, value }) => [key, value as KeptWrap]));
  // If the device is full, they are created again after a reload.
  const keep = (key: string, value: KeptWrap) => kv.set(key, value).catch(() => {});
  return async (rumorId, make, send) => {
    const key = prefix + rumorId;
    const known = kept.get(key);
    if (known?.isSent) return known.wrap;
    const isLasting = known !== undefined && nowSeconds() - known.wrap.created_at < LASTING_SECS;
    const wrap = isLasting ? known.wrap : await make();
    if (!isLasting) await keep(key, { wrap, isSent: false });
    if (!(await send(wrap))) return undefined;
    await keep(key, { wrap, isSent: true });
    return wrap;
  };
}

export async function forgetKeptWraps(communityId: CommunityId): Promise<void> {
  const { kv } = getLocalDb();
  const stored = await kv.list({ prefix: foundingWrapsPrefix(communityId) }).catch(() => []);
  await Promise.allSettled(stored.map(({ key }) => kv.delete(key)));
}
