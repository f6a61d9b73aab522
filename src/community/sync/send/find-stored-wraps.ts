import { deviceMs } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { recordRelayReadBack } from '#src/core/publish/relay-acks.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { failOutboxEntry, getOutboxEntry, patchOutboxEntry, removeOutboxEntry } from '../outbox/channel-outbox.ts';
import type { ChannelOutboxEntry } from '../outbox/types.ts';
import { READ_BACK_DELAY_MS, type Resend } from './read-back.ts';

type Pool = Pick<RelayPool, 'relay'>;

const QUERY_TIMEOUT_MS = 8_000;
const MAX_REBROADCASTS = 1;

/** Queries relays for accepted messages. Those that none of them has are sent again once. */
export async function readBack(pool: Pool, due: readonly ChannelOutboxEntry[], resend: Resend): Promise<void> {
  const relays = [...new Set(due.flatMap((entry) => entry.relays))];
  const answers = await Promise.all(
    relays.map(async (relay) => {
      const asked = due.filter((entry) => entry.relays.includes(relay));
      return [relay, await heldIds(pool, relay, asked)] as const;
    }),
  );
  const held = new Map(answers);
  for (const entry of due) settle(entry, held, resend);
}

/** The ids of those wraps that the relay has; `undefined` if it doesn't say. */
async function heldIds(
  pool: Pool,
  relay: RelayUrl,
  entries: readonly ChannelOutboxEntry[],
): Promise<ReadonlySet<string> | undefined> {
  const wraps = entries.flatMap(({ wrap }) => wrap ?? []);
  const authors = [...new Set(wraps.map(({ pubkey }) => pubkey))];
  const filter = { kinds: [STREAM_WRAP_KIND], authors, ids: wraps.map(({ id }) => id) };
  try {
    const options = { turn: 'later', timeoutMs: QUERY_TIMEOUT_MS } as const;
    const found = await pool.relay(relay).queryStrict([filter], options);
    return new Set(found.map(({ id }) => id));
  } catch {
    return undefined;
  }
}

function settle(
  { acked = [], relays, rumorId, verifyAttempts = 0, wrap }: ChannelOutboxEntry,
  held: ReadonlyMap<RelayUrl, ReadonlySet<string> | undefined>,
  resend: Resend,
): void {
  // Sent again or discarded in the meantime.
  if (!wrap || getOutboxEntry(rumorId)?.wrap?.id !== wrap.id) return;
  const answered = relays.filter((relay) => held.get(relay));
  const holding = answered.filter((relay) => held.get(relay)?.has(wrap.id));
  for (const relay of acked) if (answered.includes(relay)) recordRelayReadBack(relay, holding.includes(relay));
  const name = `wrap ${wrap.id.slice(0, 8)}`;
  if (holding.length > 0) {
    syncLog('send', `${name} read back from ${holding.length} relay(s)`);
    removeOutboxEntry(rumorId);
  } else if (answered.length === 0) {
    patchOutboxEntry(rumorId, { verifyAt: deviceMs() + READ_BACK_DELAY_MS });
  } else if (verifyAttempts < MAX_REBROADCASTS) {
    syncLog('send', `${name} accepted but on no relay; re-broadcasting`);
    patchOutboxEntry(rumorId, { verifyAt: undefined, acked: [], verifyAttempts: verifyAttempts + 1, state: 'sending' });
    const entry = getOutboxEntry(rumorId);
    if (entry) resend(entry);
  } else {
    syncLog('send', `${name} accepted but on no relay after re-broadcast; failed`);
    patchOutboxEntry(rumorId, { verifyAt: undefined, acked: [] });
    failOutboxEntry(rumorId);
  }
}
