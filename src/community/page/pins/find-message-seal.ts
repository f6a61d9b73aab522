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
/** A relay gives only its newest. Most wraps are as old as their message; few devices send a day late. */
const LATEST_SECS = [60, 86_400];

/** The message with its author's signature, which the device keeps for a while only. As it was when nobody has it. */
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
    ).catch(() => undefined); // None of them has it.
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
      // Anybody can write nonsense into a stream.
    }
  }
  return undefined;
}
