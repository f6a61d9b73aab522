// A follow list can be longer than the available relays accept, for example once the only relay for long lists is gone.
// The device then keeps it with its signature until a relay accepts it. The outbox would delete it. Other devices only
// know a shorter one, so their changes are merged into the long one.
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { longFollowListName, madeChangeName } from '#src/core/names/kv-prefixes.ts';
import { fetchRelayInfo } from '#src/core/relay/relay-info.ts';
import { deleteFolded, readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { translate } from '#src/i18n/translate.ts';
import { hasReachedAll, type MadeChange } from '../own/made-change.ts';
import { noteMissedRelays } from '../own/missed-relays.ts';

const TOO_LONG = {
  id: 'useFollowActions.tooLong',
  defaultMessage:
    'Your follow list is too long for your relays. Unfollow {count, plural, one {somebody} other {# people}}, or add a relay that accepts longer lists.',
};

/** Of relays that don't publish it. */
const USUAL_LIMIT_CHARS = 65_536;
const INFO_TIMEOUT_MS = 2_000;

/** `relays`: those that lack it. They are tried again later. */
export async function keepLongFollowList(event: NostrEvent, relays: readonly string[]): Promise<void> {
  const { created_at, id, kind, pubkey } = event;
  noteMissedRelays(pubkey as Pubkey, relays, []);
  await writeFolded(longFollowListName(pubkey), event);
  const made = await readFolded<MadeChange>(madeChangeName(pubkey, kind));
  const isPending = made && !hasReachedAll(made, nowSeconds());
  const change: MadeChange = isPending ? made : { items: [], madeSecs: nowSeconds(), isSeen: true };
  const base = change.mark ? change.base : { id, created_at };
  await writeFolded(madeChangeName(pubkey, kind), { ...change, base, isUnsent: true });
}

export const readLongFollowList = (pubkey: string): Promise<NostrEvent | undefined> =>
  readFolded<NostrEvent>(longFollowListName(pubkey));

/** Call it when a relay has an edition that contains everything in it. */
export const forgetLongFollowList = (pubkey: string): Promise<void> => deleteFolded(longFollowListName(pubkey));

/** Tells the user how to make one of these relays accept the list. */
export async function longFollowListText(event: NostrEvent, relays: readonly string[]): Promise<string> {
  const signal = AbortSignal.timeout(INFO_TIMEOUT_MS);
  const infos = await Promise.allSettled(relays.map((relay) => fetchRelayInfo(relay, signal)));
  const published = infos.flatMap((info) =>
    info.status === 'fulfilled' ? (info.value.limitation?.max_message_length ?? []) : [],
  );
  const chars = JSON.stringify(['EVENT', event]).length;
  // A relay that accepts more is unavailable or wrong about its limit.
  const limits = published.filter((limit) => limit < chars);
  const limitChars = limits.length > 0 ? Math.max(...limits) : USUAL_LIMIT_CHARS;
  const personChars = JSON.stringify(event.tags).length / event.tags.length;
  return translate(TOO_LONG, { count: Math.max(1, Math.ceil((chars - limitChars) / personChars)) });
}
