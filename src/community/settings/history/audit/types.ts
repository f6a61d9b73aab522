import type { ChannelId, CommunityId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Epoch, Hex64 } from '#src/community/protocol/types.ts';

export interface ControlAuditSummary {
  /** Entities with missing editions. */
  readonly incompleteEntities: readonly Hex64[];
  /** Whether a relay has more entries than were read. */
  readonly truncated: boolean;
  /** Whether more than half of the relays answered. */
  readonly quorum: boolean;
  readonly relays: readonly RelayOutcome[];
  readonly channelCount: number;
  readonly memberCount: number;
}

interface RelayOutcome {
  readonly url: RelayUrl;
  /** Whether the relay didn't answer completely. */
  readonly failed: boolean;
}

/** What is needed of a stored rumor to find missing ones. */
export interface SweptRow {
  readonly id: string;
  readonly epoch: Epoch;
  /** Id of the thread's first message. */
  readonly replyTo?: string | undefined;
  /** Id of the edited message. */
  readonly edits?: string | undefined;
}

/** The result of reading one channel. */
export interface ChannelSweep {
  readonly channelIdHex: ChannelId;
  readonly name: string;
  readonly isPrivate: boolean;
  readonly rows: readonly SweptRow[];
  /** Number of rows that are messages rather than changes to others. Includes deleted ones. */
  readonly messageCount: number;
  readonly queriedEpochs: readonly Epoch[];
  /** `false` for an empty channel, because nothing proves that the relays return its messages. */
  readonly isExhausted: boolean;
  readonly relays: readonly RelayOutcome[];
}

export interface ChannelAuditSummary extends Omit<ChannelSweep, 'isExhausted' | 'queriedEpochs' | 'rows'> {
  readonly rawCount: number;
  /** Latest first. */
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

/** Messages that others refer to but that no relay has. */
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
  /** For troubleshooting, in English. */
  readonly detail: string;
  readonly channelIdHex?: ChannelId;
}

/** Whether the collected history is likely to be complete. */
export interface HistoryAuditReport {
  readonly communityIdHex: CommunityId;
  readonly generatedAtMs: number;
  readonly control: ControlAuditSummary;
  readonly channels: readonly ChannelAuditSummary[];
  readonly totalMessages: number;
  /** Whether there are no blockers. */
  readonly ready: boolean;
  readonly blockers: readonly HistoryAuditFinding[];
  readonly warnings: readonly HistoryAuditFinding[];
}
