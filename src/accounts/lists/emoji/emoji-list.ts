import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { pickNewestReplaceable, queryStoreByAuthor } from '../own/editions.ts';

/** The emoji that an account can use: its own, and the addresses of packs (NIP-51). */
export const EMOJI_LIST_KIND = 10_030;

const TIMEOUT_MS = 8_000;
/** How long the other relays get once the first has sent all it has. */
const GRACE_MS = 2_500;

export interface EmojiListReading {
  readonly event: Rumor | undefined;
  /** Relays have answered to the end. Without that, nobody may write a list as if there were none. */
  readonly conclusive: boolean;
}

/** Without relays those of the pool are asked. It never fails. */
export async function readEmojiList(
  pool: Pick<RelayPool, 'group' | 'req'>,
  store: Promise<EventStore>,
  pubkey: string,
  relays: readonly string[],
  signal?: AbortSignal,
): Promise<EmojiListReading> {
  const stop = AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), ...(signal ? [signal] : [])]);
  const found: Rumor[] = [];
  let conclusive = false;
  try {
    const source = relays.length > 0 ? pool.group(relays) : pool;
    const filter = { kinds: [EMOJI_LIST_KIND], authors: [pubkey] };
    for await (const message of source.req([filter], { signal: stop, eoseTimeout: GRACE_MS })) {
      if (message[0] === 'EVENT') found.push(message[2]);
      else {
        conclusive = message[0] === 'EOSE';
        break;
      }
    }
  } catch {
    // The device may have the list.
  }
  const stored = await queryStoreByAuthor(store, pubkey, [EMOJI_LIST_KIND]);
  return { event: pickNewestReplaceable([...found, ...stored.events], pubkey, EMOJI_LIST_KIND), conclusive };
}
