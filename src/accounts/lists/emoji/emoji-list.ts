import type { Rumor } from '#src/core/contracts/events.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { queryRelaySet, type ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { pickNewestReplaceable, queryStoreByAuthor } from '../own/editions.ts';
import { ownListsPool } from '../own/own-lists.ts';

/** The emoji that an account can use: its own, and references to packs (NIP-51). */
export const EMOJI_LIST_KIND = 10_030;

const TIMEOUT_MS = 8_000;
/** How long the other relays may take after the first has sent all it has. */
const GRACE_MS = 2_500;

export interface EmojiListReading {
  readonly event: Rumor | undefined;
  /** Whether any relay has answered completely. Otherwise a missing list must not be replaced by a new one. */
  readonly conclusive: boolean;
}

/** Never rejects. */
export async function readEmojiList(
  pool: ReadingPool,
  store: Promise<EventStore>,
  pubkey: string,
  relays: readonly string[],
  signal?: AbortSignal,
): Promise<EmojiListReading> {
  const stop = AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), ...(signal ? [signal] : [])]);
  const filter = { kinds: [EMOJI_LIST_KIND], authors: [pubkey] };
  const [{ answered, events }, stored] = await Promise.all([
    queryRelaySet(ownListsPool(pool, pubkey), relays, [filter], stop, { graceMs: GRACE_MS }),
    queryStoreByAuthor(store, pubkey, [EMOJI_LIST_KIND], stop),
  ]);
  const event = pickNewestReplaceable<Rumor>([...events, ...stored.events], pubkey, EMOJI_LIST_KIND);
  return { event, conclusive: answered.length > 0 };
}
