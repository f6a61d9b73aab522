import { parseEventId } from '#src/core/contracts/ids.ts';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { REPORT_KIND, reportTargetOf } from '#src/chat/timeline/panels/report/report.ts';
import { openTavrineReport, type OpenedReport } from '#src/chat/timeline/panels/report/seal-report.ts';
import { controlKeyForCommunity } from '#src/community/protocol/editions/control-stream-keys.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { queryRumorsByIds } from '#src/community/sync/store/plane-rumors.ts';

export interface CommunityReport extends OpenedReport {
  /** What the reported message says, if this device has it. */
  readonly messageText?: string | undefined;
}

const TIMEOUT_MS = 8_000;
const MAX_REPORTS = 200;

/** What members have told the staff, the latest first. A silent relay only means fewer. */
export async function loadCommunityReports(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  signal: AbortSignal,
): Promise<readonly CommunityReport[]> {
  const { controlPk, idHex, relays } = community;
  const key = controlKeyForCommunity(community);
  if (!key || !controlPk) return [];
  const filter: NostrFilter = {
    kinds: [STREAM_WRAP_KIND],
    '#p': [controlPk],
    '#k': [String(REPORT_KIND)],
    limit: MAX_REPORTS,
  };
  const limited = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]);
  const answers = await Promise.all(
    relays.map((relay) =>
      pool
        .relay(relay)
        .query([filter], { signal: limited })
        .catch(() => []),
    ),
  );
  const wraps = new Map(answers.flat().map((wrap) => [wrap.id, wrap]));
  const reports = [...wraps.values()]
    .flatMap((wrap) => openTavrineReport(wrap, key) ?? [])
    .toSorted((a, b) => b.rumor.created_at - a.rumor.created_at);
  const messageIdOf = ({ rumor }: OpenedReport) => parseEventId(reportTargetOf(rumor).eventId);
  const ids = reports.flatMap((report) => messageIdOf(report) ?? []);
  const messages = await queryRumorsByIds(idHex, ids, { signal });
  const textOf = new Map(messages.map(({ content, rumorId }) => [rumorId, content]));
  return reports.map((report) => {
    const messageId = messageIdOf(report);
    return { ...report, messageText: messageId && textOf.get(messageId) };
  });
}
