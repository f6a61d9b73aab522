// Founding a root can take a thousand events, and the page can be closed in the middle. So each is on the device before it
// leaves: whoever goes on sends only what no relay has taken, and the same events.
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

/** Resolves to the wrap of a rumor once a relay has it, and to nothing when none takes it. */
export type SendWrap = (
  rumorId: EventId,
  make: () => Promise<NostrEvent>,
  send: (wrap: NostrEvent) => Promise<boolean>,
) => Promise<NostrEvent | undefined>;

/** Readers look that far back for what comes late. What has waited for longer gets a new date, and so a new wrap. */
const LASTING_SECS = 1_800;

/** For what is sent in one go. */
export const sendNewWrap: SendWrap = async (_, make, send) => {
  const wrap = await make();
  return (await send(wrap)) ? wrap : undefined;
};

/** `founding`: the commitment to the new root. What was kept for another one is forgotten. */
export async function keepWrapsOf(communityId: CommunityId, founding: Hex64): Promise<SendWrap> {
  const { kv } = getLocalDb();
  const prefix = `${foundingWrapsPrefix(communityId)}${founding}:`;
  const stored = await kv.list({ prefix: foundingWrapsPrefix(communityId) }).catch(() => []);
  const [own, others] = [true, false].map((isOwn) => stored.filter(({ key }) => key.startsWith(prefix) === isOwn));
  for (const { key } of others!) void kv.delete(key).catch(() => {});
  const kept = new Map(own!.map(({ key, value }) => [key, value as KeptWrap]));
  // Should the device be full, they are made anew after a reload.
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
