import { chunksOf } from '#src/core/chunks-of.ts';
import { parseEventId } from '#src/core/contracts/ids.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { giveWay } from '#src/core/relay/in-slices.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { reviewDecryptMemo } from '#src/core/store/memory-caches.ts';
import { REPORT_KIND, reportTargetOf } from '#src/chat/timeline/panels/report/report.ts';
import { openTavrineReport, type OpenedReport } from './seal-report.ts';
import { reportKeysOf } from '#src/community/protocol/editions/control-stream-keys.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, StreamKey } from '#src/community/protocol/types.ts';
import { waitForStreamAuth } from '#src/community/sync/history/wait-for-stream-auth.ts';
import { queryRumorsByIds } from '#src/community/sync/store/plane-rumors.ts';

export interface CommunityReport extends OpenedReport {
  /** Sealed for a key that is no longer in force: whoever was sent away since then can still write there. */
  readonly isForFormerKey: boolean;
  /** What the reported message says, if this device has it. */
  readonly messageText?: string | undefined;
}

const TIMEOUT_MS = 8_000;
/** For each key, so that nobody who has an old one can hide what was sent to the others. */
const MAX_REPORTS = 200;
/** Relays refuse requests with many more. */
const FILTERS_AT_ONCE = 10;

/**
 * What members have told the staff, the latest first. Nobody can take a report back, so those that are `known` stay while the
 * relays that have them are silent. Fails when none answers.
 */
export async function loadCommunityReports(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  signal: AbortSignal,
  known: readonly CommunityReport[] = [],
): Promise<readonly CommunityReport[]> {
  const keys = reportKeysOf(community);
  // Some relays hand sealed events to nobody but their recipient.
  registerStreamAuthKeys(keys, community.relays);
  if (keys.length === 0) return [];
  const requests = await Promise.all(community.relays.map((relay) => fetchWraps(pool, relay, keys, signal)));
  const answers = requests.flat().filter((answer) => answer !== undefined);
  if (answers.length === 0) throw new Error('no relay of the community answered');
  const wraps = new Map(answers.flat().map((wrap) => [wrap.id, wrap]));
  const reportOf = new Map(known.map((report) => [report.wrapId, report]));
  for (const wrap of wraps.values()) {
    await giveWay();
    const key = keys.find(({ pk }) => wrap.tags.some(([name, value]) => name === 'p' && value === pk));
    const report = key && openOnce(wrap, key);
    if (report) reportOf.set(wrap.id, { ...report, isForFormerKey: key.pk !== community.controlPk });
  }
  const reports = [...reportOf.values()];
  const messageIdOf = ({ rumor }: OpenedReport) => parseEventId(reportTargetOf(rumor).eventId);
  const ids = reports.flatMap((report) => messageIdOf(report) ?? []);
  const messages = await queryRumorsByIds(community.idHex, ids, { signal });
  const textOf = new Map(messages.map(({ content, rumorId }) => [rumorId, content]));
  return reports
    .map((report) => {
      const messageId = messageIdOf(report);
      return { ...report, messageText: messageId && textOf.get(messageId) };
    })
    .toSorted((a, b) => b.rumor.created_at - a.rumor.created_at);
}

/** Nothing for each request that fails. */
async function fetchWraps(
  pool: Pick<RelayPool, 'relay'>,
  relay: string,
  keys: readonly StreamKey[],
  signal: AbortSignal,
): Promise<readonly (readonly NostrEvent[] | undefined)[]> {
  await waitForStreamAuth(relay, () => keys);
  const limited = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]);
  const filters = keys.map(({ pk }): NostrFilter => ({
    kinds: [STREAM_WRAP_KIND],
    '#p': [pk],
    '#k': [String(REPORT_KIND)],
    limit: MAX_REPORTS,
  }));
  const answers = chunksOf(filters, FILTERS_AT_ONCE).map((some) =>
    pool
      .relay(relay)
      .query(some, { signal: limited })
      .catch(() => undefined),
  );
  return Promise.all(answers);
}

/** The list is read again every minute. */
function openOnce(wrap: NostrEvent, { pk, sk }: ReturnType<typeof reportKeysOf>[number]): OpenedReport | undefined {
  const name = `${pk}:${wrap.id}`;
  if (!reviewDecryptMemo.has(name)) reviewDecryptMemo.set(name, openTavrineReport(wrap, sk));
  return reviewDecryptMemo.get(name) as OpenedReport | undefined;
}
