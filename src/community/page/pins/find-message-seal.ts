import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { lendStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelStream, Community } from '#src/community/protocol/types.ts';
import { getCachedSeal } from '#src/community/sync/store/seal-cache.ts';
import { isUnsigned, type SealedRow } from './proof/pin-entry.ts';

const TIMEOUT_MS = 10_000;
const EARLIEST_SECS = 600;
/**
 * Relays only return the newest events. Most wraps have about the same date as their message, but some devices send up
 * to a day later.
 */
const LATEST_SECS = [60, 86_400];

/**
 * Adds the author's signed seal, which the device only keeps for a while. Resolves to the unchanged row if no relay has
 * it.
 */
export async function withSeal(
  { community, pool }: { readonly community: Community; readonly pool: Pick<RelayPool, 'relay'> },
  streams: readonly ChannelStream[],
  row: SealedRow,
): Promise<SealedRow> {
  if (row.seal && !isUnsigned(row.seal)) return row;
  const seal = await getCachedSeal(community.idHex, row.rumorId);
  if (seal) return { ...row, seal };
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const keys = streams.map(({ group }) => group);
  signal.addEventListener('abort', lendStreamAuthKeys(keys, community.relays));
  for (const latest of LATEST_SECS) {
    const filter = {
      kinds: [STREAM_WRAP_KIND],
      authors: keys.map(({ pk }) => pk),
      since: row.createdAt - EARLIEST_SECS,
      until: row.createdAt + latest,
    };
    const found = await Promise.any(
      community.relays.map(async (relay) => {
        const wraps = await pool.relay(relay).query([filter], { signal });
        return findSealed(wraps, streams, row) ?? Promise.reject(new Error('not there'));
      }),
    ).catch(() => undefined); // No relay has it.
    if (found) return found;
  }
  return row;
}

function findSealed(
  wraps: readonly NostrEvent[],
  streams: readonly ChannelStream[],
  row: SealedRow,
): SealedRow | undefined {
  for (const wrap of wraps) {
    const stream = streams.find(({ group }) => group.pk === wrap.pubkey);
    try {
      const opened = stream && openStreamRumor(wrap, stream.group);
      if (opened?.rumorId === row.rumorId) return { ...row, seal: opened.seal, wrapId: opened.wrapId };
    } catch {
      // Anyone with the key can write garbage into a stream.
    }
  }
  return undefined;
}
