import type { CommunityId } from '#src/core/contracts/ids.ts';
import type {
  ChannelAuditSummary,
  ChannelSweep,
  ControlAuditSummary,
  DanglingReferences,
  FindingKind,
  HistoryAuditFinding,
  HistoryAuditReport,
  SweptRow,
} from './types.ts';

interface AuditFindings {
  readonly communityIdHex: CommunityId;
  readonly control: ControlAuditSummary;
  readonly channels: readonly ChannelSweep[];
  readonly nowMs: number;
}

export function buildHistoryAuditReport({
  channels,
  communityIdHex,
  control,
  nowMs,
}: AuditFindings): HistoryAuditReport {
  const summaries = channels.map(summariseAuditChannel);
  const ofControl = controlFindings(control);
  const blockers = [...ofControl.filter(({ kind }) => !WARNINGS.has(kind)), ...summaries.flatMap(unreadFinding)];
  const warnings = [...ofControl.filter(({ kind }) => WARNINGS.has(kind)), ...summaries.flatMap(danglingFinding)];
  return {
    communityIdHex,
    generatedAtMs: nowMs,
    control,
    channels: summaries,
    totalMessages: summaries.reduce((sum, { messageCount }) => sum + messageCount, 0),
    ready: blockers.length === 0,
    blockers,
    warnings,
  };
}

/** Whether another run may find more. */
export const hasRelayFailure = ({ channels, control }: Pick<HistoryAuditReport, 'channels' | 'control'>): boolean =>
  [control, ...channels].some(({ relays }) => relays.some(({ failed }) => failed));

const WARNINGS: ReadonlySet<FindingKind> = new Set(['control-relay-failures']);

function controlFindings({
  incompleteEntities,
  quorum,
  relays,
  truncated,
}: ControlAuditSummary): HistoryAuditFinding[] {
  const { length: gaps } = incompleteEntities;
  const failed = relays.filter((relay) => relay.failed).length;
  const findings: readonly (HistoryAuditFinding & { readonly holds: boolean })[] = [
    { holds: relays.length === 0, kind: 'no-relays', detail: 'the community has no readable relays' },
    {
      holds: gaps > 0,
      kind: 'control-incomplete',
      detail: `${gaps} control entit${gaps === 1 ? 'y is' : 'ies are'} gap-held or unserved`,
    },
    {
      holds: truncated,
      kind: 'control-truncated',
      detail: 'the control sweep stopped on the local event budget before reaching the plane floor',
    },
    {
      holds: quorum && failed > 0,
      kind: 'control-relay-failures',
      detail: `${failed} relay(s) failed the control sweep (quorum still met)`,
    },
    {
      holds: !quorum,
      kind: 'control-no-quorum',
      detail: "too few of the community's relays answered the control sweep to trust coverage",
    },
  ];
  return findings.filter(({ holds }) => holds).map(({ detail, kind }) => ({ kind, detail }));
}

function summariseAuditChannel(sweep: ChannelSweep): ChannelAuditSummary {
  const { isExhausted, queriedEpochs, rows, ...channel } = sweep;
  const counts = new Map(queriedEpochs.map((epoch) => [epoch, 0]));
  for (const { epoch } of rows) counts.set(epoch, (counts.get(epoch) ?? 0) + 1);
  const queried = new Set(queriedEpochs);
  return {
    ...channel,
    rawCount: rows.length,
    epochs: [...counts]
      .toSorted(([a], [b]) => (a > b ? -1 : 1))
      .map(([epoch, messageCount]) => ({
        epoch: String(epoch),
        messageCount,
        queried: queried.has(epoch),
        exhausted: isExhausted && queried.has(epoch),
      })),
    dangling: danglingReferences(rows),
    exhausted: isExhausted && !channel.relays.some(({ failed }) => failed),
  };
}

function danglingReferences(rows: readonly SweptRow[]): DanglingReferences {
  const known = new Set(rows.map(({ id }) => id));
  const missing = (idOf: (row: SweptRow) => string | undefined) => [
    ...new Set(rows.flatMap((row) => idOf(row) ?? []).filter((id) => !known.has(id))),
  ];
  return { replyTargets: missing(({ replyTo }) => replyTo), editTargets: missing(({ edits }) => edits) };
}

function unreadFinding({ channelIdHex, epochs, exhausted, name }: ChannelAuditSummary): HistoryAuditFinding[] {
  if (exhausted) return [];
  const unread = epochs.filter((epoch) => epoch.queried && !epoch.exhausted).map(({ epoch }) => epoch);
  return unread.length > 0
    ? [
        {
          kind: 'channel-not-exhausted',
          detail: `#${name}: epoch(s) ${unread.join(', ')} did not page to their floor`,
          channelIdHex,
        },
      ]
    : [
        {
          kind: 'channel-relay-failures',
          detail: `#${name}: a relay failed mid-sweep, leaving part of the channel unread`,
          channelIdHex,
        },
      ];
}

function danglingFinding({ channelIdHex, dangling, name }: ChannelAuditSummary): HistoryAuditFinding[] {
  const count = dangling.replyTargets.length + dangling.editTargets.length;
  if (count === 0) return [];
  const detail = `#${name}: ${count} reference(s) to message(s) not in the collected history`;
  return [{ kind: 'dangling-references', detail, channelIdHex }];
}
