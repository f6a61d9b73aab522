import type { ChannelId, CommunityId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Epoch, Hex64 } from '#src/community/protocol/types.ts';

export interface ControlAuditSummary {
  /** Entities of which some edition is missing. */
  readonly incompleteEntities: readonly Hex64[];
  /** A relay has more entries than were read. */
  readonly truncated: boolean;
  /** More than half of the relays have answered. */
  readonly quorum: boolean;
  readonly relays: readonly RelayOutcome[];
  readonly channelCount: number;
  readonly memberCount: number;
}

interface RelayOutcome {
  readonly url: RelayUrl;
  /** It has not answered to its end. */
  readonly failed: boolean;
}

/** What a stored rumor says about the others. */
export interface SweptRow {
  readonly id: string;
  readonly epoch: Epoch;
  /** The message at the head of its thread. */
  readonly replyTo?: string | undefined;
  /** The message that it changes. */
  readonly edits?: string | undefined;
}

/** What was found of one channel. */
export interface ChannelSweep {
  readonly channelIdHex: ChannelId;
  readonly name: string;
  readonly isPrivate: boolean;
  readonly rows: readonly SweptRow[];
  /** Those among the rows that stand for themselves, also when they were deleted since. */
  readonly messageCount: number;
  readonly queriedEpochs: readonly Epoch[];
  /** A channel without anything counts as unread: nothing proves that the relays show it. */
  readonly isExhausted: boolean;
  readonly relays: readonly RelayOutcome[];
}

export interface ChannelAuditSummary extends Omit<ChannelSweep, 'isExhausted' | 'queriedEpochs' | 'rows'> {
  readonly rawCount: number;
  /** The latest first. */
  readonly epochs: readonly EpochSummary[];
  readonly dangling: DanglingReferences;
  readonly exhausted: boolean;
}

interface EpochSummary {
  readonly epoch: string;
  readonly messageCount: number;
  readonly queried: boolean;
  readonly exhausted: boolean;
}

/** Messages that others speak of and nobody has. */
export interface DanglingReferences {
  readonly replyTargets: readonly string[];
  readonly editTargets: readonly string[];
}

export type FindingKind =
  | 'no-relays'
  | 'control-incomplete'
  | 'control-truncated'
  | 'control-relay-failures'
  | 'control-no-quorum'
  | 'channel-not-exhausted'
  | 'channel-relay-failures'
  | 'dangling-references';

export interface HistoryAuditFinding {
  readonly kind: FindingKind;
  /** For whoever looks into it; in English. */
  readonly detail: string;
  readonly channelIdHex?: ChannelId;
}

/** Whether a collected history can be trusted to be whole. */
export interface HistoryAuditReport {
  readonly communityIdHex: CommunityId;
  readonly generatedAtMs: number;
  readonly control: ControlAuditSummary;
  readonly channels: readonly ChannelAuditSummary[];
  readonly totalMessages: number;
  /** Nothing blocks it. */
  readonly ready: boolean;
  readonly blockers: readonly HistoryAuditFinding[];
  readonly warnings: readonly HistoryAuditFinding[];
}
