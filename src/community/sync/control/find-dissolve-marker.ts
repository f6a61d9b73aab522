// Searches relays for the marker of a dissolved community.
import { sleep } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveDissolvedStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { isDissolveMarker } from './dissolution.ts';
import { openWraps } from './planes/open-wraps.ts';

type Pool = Pick<RelayPool, 'relay'>;

const BATCH_DELAY_MS = 50;
/** Many relays refuse requests with more filters. */
const MAX_ADDRESSES = 10;
const FIRST_WRAPS = 10;
const PAGE_WRAPS = 250;
const MAX_WRAPS = 1_000;
const TIMEOUT_MS = 8_000;

type Waiting = Map<string, Promise<NostrEvent[]>>;

/** By pool and relay: the addresses that will be requested together. */
const waiting = new WeakMap<Pool, Map<string, { readonly addresses: string[]; readonly answers: Promise<Waiting> }>>();
/** The newest wraps at an address. Concurrent requests for several addresses are combined. */
async function probeDissolvedAddress(pool: Pool, relay: string, address: Pubkey): Promise<NostrEvent[]> {
  let ofPool = waiting.get(pool);
  if (!ofPool) waiting.set(pool, (ofPool = new Map()));
  const relays = ofPool;
  let batch = relays.get(relay);
  if (!batch) {
    const addresses: string[] = [];
    const ask = async () => {
      await sleep(BATCH_DELAY_MS);
      relays.delete(relay);
      return askInChunks(pool, relay, [...new Set(addresses)]);
    };
    relays.set(relay, (batch = { addresses, answers: ask() }));
  }
  batch.addresses.push(address);
  const wraps = (await (await batch.answers).get(address)) ?? [];
  return wraps.filter(({ pubkey }) => pubkey === address);
}

function askInChunks(pool: Pool, relay: string, addresses: readonly string[]): Waiting {
  const asked: Waiting = new Map();
  for (let start = 0; start < addresses.length; start += MAX_ADDRESSES) {
    const chunk = addresses.slice(start, start + MAX_ADDRESSES);
    const filters = chunk.map((address) => ({ kinds: [STREAM_WRAP_KIND], authors: [address], limit: FIRST_WRAPS }));
    const answer = ask(pool, relay, filters);
    answer.catch(() => {}); // Each caller handles the error.
    for (const address of chunk) asked.set(address, answer);
  }
  return asked;
}

const ask = async (pool: Pool, relay: string, filters: readonly NostrFilter[]): Promise<NostrEvent[]> =>
  pool.relay(relay).queryStrict(filters, { timeoutMs: TIMEOUT_MS });

/**
 * Finds the owner's marker on one relay. Anyone who knows the community can write to its address, so this also searches
 * behind others' events. Rejects if the relay doesn't answer.
 */
export async function findDissolveMarker(
  pool: Pool,
  relay: string,
  communityId: CommunityId,
  owner: Pubkey,
): Promise<OpenedRumorRow | undefined> {
  const streamKey = deriveDissolvedStreamKey(parseHex32(communityId));
  const seen = new Set<string>();
  let page = await probeDissolvedAddress(pool, relay, streamKey.pk);
  let isFull = page.length >= FIRST_WRAPS;
  while (page.length > 0) {
    const rows = await openWraps(page, [streamKey]);
    const marker = rows.find((row) => isDissolveMarker(row, owner, communityId));
    for (const { id } of page) seen.add(id);
    if (marker || !isFull || seen.size >= MAX_WRAPS) return marker;
    const until = Math.min(...page.map(({ created_at }) => created_at));
    const older = { kinds: [STREAM_WRAP_KIND], authors: [streamKey.pk], until, limit: PAGE_WRAPS };
    const answer = await ask(pool, relay, [older]);
    isFull = answer.length >= PAGE_WRAPS;
    page = answer.filter(({ id }) => !seen.has(id));
  }
  return undefined;
}
