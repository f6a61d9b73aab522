import { parseEventId, type Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { giveWay } from '#src/core/relay/in-slices.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { reviewDecryptMemo } from '#src/core/store/memory-caches.ts';
import { REPORT_KIND, reportTargetOf } from '#src/chat/timeline/panels/report/report.ts';
import { openTavrineReport, type OpenedReport } from './seal-report.ts';
import { reportKeysOf } from '#src/community/protocol/editions/control-write-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { waitForStreamAuth } from '#src/community/sync/history/wait-for-stream-auth.ts';
import { readMail } from '#src/community/sync/mail/read-mail.ts';
import { queryRumorsByIds } from '#src/community/sync/store/plane-rumors.ts';

export interface CommunityReport extends OpenedReport {
  /** Whether it was encrypted for an old key. People who were removed since can still write to that. */
  readonly isForFormerKey: boolean;
  /** The text of the reported message, if it is stored on this device. */
  readonly messageText?: string | undefined;
}

/**
 * Loads the reports to staff, latest first. Reports can't be deleted, so those read before are kept while their relays
 * don't answer. Rejects if no relay answered.
 */
export async function loadCommunityReports(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  signal: AbortSignal,
): Promise<readonly CommunityReport[]> {
  const keys = reportKeysOf(community);
  // Some relays only return encrypted events to their recipient.
  registerStreamAuthKeys(keys, community.relays);
  if (keys.length === 0) return [];
  const nameOf = (reader: Pubkey, wrapId: string) => `${reader}:${wrapId}`;
  await readMail(pool, {
    relays: community.relays,
    readers: keys.map(({ pk }) => pk),
    kind: REPORT_KIND,
    purpose: 'reports',
    memo: reviewDecryptMemo,
    signal,
    beforeRelay: (relay) => waitForStreamAuth(relay, () => keys),
    take: async (wraps, reader) => {
      const { sk } = keys.find(({ pk }) => pk === reader)!;
      for (const wrap of wraps) {
        if (reviewDecryptMemo.has(nameOf(reader, wrap.id))) continue;
        await giveWay();
        reviewDecryptMemo.set(nameOf(reader, wrap.id), openTavrineReport(wrap, sk));
      }
    },
  });
  const reports = keys.flatMap(({ pk }) =>
    [...reviewDecryptMemo].flatMap(([name, report]) =>
      report && name.startsWith(nameOf(pk, ''))
        ? { ...(report as OpenedReport), isForFormerKey: pk !== community.controlPk }
        : [],
    ),
  );
  const messageIdOf = ({ rumor }: OpenedReport) => parseEventId(reportTargetOf(rumor).eventId);
  const ids = reports.flatMap((report) => messageIdOf(report) ?? []);
  const messages = await queryRumorsByIds(community.idHex, ids, { signal });
  const messageOf = new Map(messages.map((message) => [message.rumorId, message]));
  return reports
    .map((report) => {
      const messageId = messageIdOf(report);
      const message = messageId && messageOf.get(messageId);
      // The reporter chooses both, so check that the message really is by the reported user.
      const isTheirs = message !== undefined && message.author === reportTargetOf(report.rumor).pubkey;
      return { ...report, messageText: isTheirs ? message.content : undefined };
    })
    .toSorted((a, b) => b.rumor.created_at - a.rumor.created_at);
}
