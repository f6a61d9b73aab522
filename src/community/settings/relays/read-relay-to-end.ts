// Reads a relay completely. Relays return the newest events up to their own limit without saying whether there are
// more, so this continues until nothing older is returned, even if the relay is slow and sends few at a time.
import { sleep, steadyMs } from '#src/core/clock.ts';
import { RelaySubscriptionClosedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { readInPages } from '#src/core/relay/read-in-pages.ts';
import { collectUntilEose } from '#src/core/relay/relay-set-query.ts';
import { verifyEvents } from '#src/core/relay/verify-events.ts';
import type { StreamKey } from '#src/community/protocol/types.ts';
import { SILENT_MS } from '#src/community/sync/control/planes/read-whole-control-plane.ts';
import { waitForStreamAuth } from '#src/community/sync/history/wait-for-stream-auth.ts';

const PAGE_EVENTS = 500;
const ATTEMPTS = 5;
const FIRST_PAUSE_MS = 500;

export type LoginKey = Pick<StreamKey, 'pk' | 'sk'>;

interface WholeReading {
  /** Without limit and time range. */
  readonly filter: NostrFilter;
  /** The stream keys with which relays may require a login. The caller must lend or register them first. */
  readonly keys: readonly LoginKey[];
  readonly sinceSecs?: number | undefined;
  readonly signal: AbortSignal;
  /** Receives only events with a valid signature, some of them twice. */
  readonly onPage: (events: readonly NostrEvent[]) => unknown;
}

/** Resolves to whether the relay returned everything. If not, what it did return has been passed on. */
export async function readRelayToEnd(
  pool: Pick<RelayPool, 'relay'>,
  url: RelayUrl,
  reading: WholeReading,
): Promise<boolean> {
  const { filter, signal, sinceSecs } = reading;
  const begunMs = steadyMs();
  let until: number | undefined;
  let failures = 0;
  let isWhole = true;
  const onHidden = () => {
    isWhole = false;
  };
  const onPage = async (page: readonly NostrEvent[]) => {
    until = page.reduce((secs, { created_at }) => Math.min(secs, created_at), until ?? Infinity);
    failures = 0;
    await handOn(reading, page);
  };
  const walk = async () => {
    let before: number | undefined;
    do {
      before = until;
      const times = { ...(sinceSecs !== undefined && { since: sinceSecs }), ...(until !== undefined && { until }) };
      const rest = { ...filter, ...times, limit: PAGE_EVENTS };
      await readInPages((request) => ask(pool, url, reading, request, onHidden), {
        filter: rest,
        maxPages: Infinity,
        onPage,
      });
      // Page sizes can vary, so only an empty page is the last one.
      if (until !== undefined && until !== before) until--;
    } while (until !== before);
  };
  for (;;) {
    try {
      await walk();
      return isWhole;
    } catch (error) {
      signal.throwIfAborted();
      if (error instanceof RelaySubscriptionClosedError && error.isHidden) return false;
      const isDead = until === undefined && steadyMs() - begunMs >= SILENT_MS;
      if (isDead || ++failures === ATTEMPTS) return false;
      await sleep(FIRST_PAUSE_MS * 2 ** (failures - 1), signal);
    }
  }
}

async function ask(
  pool: Pick<RelayPool, 'relay'>,
  url: RelayUrl,
  { keys, signal }: WholeReading,
  request: NostrFilter,
  onHidden: () => void,
): Promise<readonly NostrEvent[]> {
  if (!(await waitForStreamAuth(url, () => keys))) throw new Error(`${url} awaits a login`);
  return collectUntilEose(pool.relay(url), [request], { signal, silentMs: SILENT_MS, onHidden });
}

async function handOn({ onPage }: WholeReading, page: readonly NostrEvent[]): Promise<void> {
  const verdicts = await verifyEvents(page);
  const genuine = page.filter((_, at) => verdicts[at]);
  if (genuine.length > 0) await onPage(genuine);
}
