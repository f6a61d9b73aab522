// Reads a community's channels from its control entries, for users who haven't joined it.
import { nowMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayClient, RelayPool } from '#src/core/contracts/relay.ts';
import { controlPeekKey } from '#src/core/names/kv-prefixes.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { list, number, object, text, valueOf, type ShapeValue } from '#src/core/shapes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import { isRootVouched } from '#src/community/protocol/fold/root-voucher.ts';
import { EDITION, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, FoldedChannel, PlainRumor } from '#src/community/protocol/types.ts';
import { foldInPassing } from '#src/community/sync/control/folding/control-folder.ts';
import { openWraps } from '#src/community/sync/control/planes/open-wraps.ts';

const PAGE_WRAPS = 500;
const MAX_WRAPS = 2_000;
const TIMEOUT_MS = 12_000;

const PEEK = object({ channelCount: number, publicChannelIdHexes: list(text) });

export interface ControlPeek extends ShapeValue<typeof PEEK> {
  /** Whether these keys really belong to the community. Anyone can create others and name its owner. */
  readonly isVouched?: boolean;
}

/** The result of the last visit. */
export async function readStoredPeek(communityId: string): Promise<ControlPeek | undefined> {
  const stored = await getLocalDb()
    .kv.get(controlPeekKey(communityId))
    .catch(() => undefined);
  return valueOf(PEEK, stored);
}

/**
 * Reads one community at a time, so that a page full of cards doesn't block the relays. Resolves to null if the
 * channels are unknown.
 */
export const peekCommunityControl = (
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  signal: AbortSignal,
): Promise<ControlPeek | null> => runSerialByKey('control peeks', () => peek(pool, community, signal));

async function peek(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  signal: AbortSignal,
): Promise<ControlPeek | null> {
  const { id, idHex, owner, relays } = community;
  signal.throwIfAborted();
  if (relays.length === 0) return null;
  const streamKey = currentControlStreamKey(community);
  const deadline = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]);
  const reads = await Promise.all(relays.map((url) => readControlWraps(pool, url, streamKey.pk, deadline)));
  const wraps = new Map(reads.flatMap((read) => read.wraps.map((wrap) => [wrap.id, wrap])));
  if (wraps.size === 0) return { channelCount: 0, publicChannelIdHexes: [] };
  const rumors = await openWraps([...wraps.values()], [streamKey]);
  const fold = await foldInPassing(idHex, {
    communityId: id,
    owner,
    rumors,
    floors: new Map(),
    heldChannels: [],
    nowMs: nowMs(),
  });
  if (!fold) return null;
  const summary = summarizeChannels(fold.state.channels.values());
  const isVouched = isRootVouched(decodeControlEditions(rumors.filter(isAboutKeys)), fold.state, community);
  if (fold.state.metadata && reads.every(({ isWhole }) => isWhole)) {
    getLocalDb()
      .kv.set(controlPeekKey(idHex), summary)
      .catch(() => {}); // The next visit reads it again.
  }
  return { ...summary, isVouched };
}

/** `isRootVouched` only needs these entries, so the others aren't decoded again. */
const isAboutKeys = ({ tags }: PlainRumor): boolean =>
  tags.some(([name, value]) => name === 'vsk' && value === EDITION.signal);

export function summarizeChannels(
  channels: Iterable<Pick<FoldedChannel, 'channelIdHex' | 'deleted' | 'isPrivate'>>,
): ControlPeek {
  const present = [...channels].filter(({ deleted }) => !deleted);
  return {
    channelCount: present.length,
    publicChannelIdHexes: present.filter(({ isPrivate }) => !isPrivate).map(({ channelIdHex }) => channelIdHex),
  };
}

interface ControlWraps {
  readonly wraps: readonly NostrEvent[];
  readonly isWhole: boolean;
}

/** Relays may return fewer events than requested, so only a page without new ones is the end. */
export async function readControlWraps(
  pool: Pick<RelayPool, 'relay'>,
  url: string,
  author: Pubkey,
  signal: AbortSignal,
): Promise<ControlWraps> {
  const wraps = new Map<string, NostrEvent>();
  const result = (isWhole: boolean) => ({ wraps: [...wraps.values()], isWhole });
  let until: number | undefined;
  try {
    const relay: RelayClient = pool.relay(url);
    while (wraps.size < MAX_WRAPS) {
      const filter = { kinds: [STREAM_WRAP_KIND], authors: [author], limit: PAGE_WRAPS, ...(until && { until }) };
      const page = await relay.queryStrict([filter], { signal });
      const known = wraps.size;
      for (const wrap of page) wraps.set(wrap.id, wrap);
      // A full page without new events is from a single second, and may hide older ones.
      if (wraps.size === known) return result(page.length < PAGE_WRAPS);
      until = Math.min(...page.map(({ created_at }) => created_at));
    }
  } catch {
    // Incomplete results are better than none.
  }
  return result(false);
}
