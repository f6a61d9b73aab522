import { nowMs } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { abortable } from '#src/core/relay/abortable.ts';
import { relayWith } from '#src/core/relay/patient-relay.ts';
import { newestControlState } from '#src/community/admin/community-access.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import {
  hasControlPlaneQuorum,
  isControlPlaneReachedOn,
  isControlPlaneTruncated,
} from '#src/community/sync/control/planes/plane-status.ts';
import { readWholeControlPlane, SILENT_MS } from '#src/community/sync/control/planes/read-whole-control-plane.ts';
import { buildHistoryAuditReport } from './build-history-audit-report.ts';
import { sweepChannel } from './sweep-channel.ts';
import type { ChannelSweep, ControlAuditSummary, HistoryAuditReport } from './types.ts';

export interface HistoryAuditProgress {
  readonly phase: 'control' | 'channels';
  readonly done: number;
  readonly total: number;
  /** Name of the channel being read. */
  readonly label?: string;
}

interface HistoryAuditRunOptions {
  readonly channels: readonly CommunityChannel[];
  /** Only read messages since then. */
  readonly sinceMs?: number | undefined;
  readonly signal: AbortSignal;
  readonly onProgress: (progress: HistoryAuditProgress) => void;
}

/** Reads a community's entries and channels from all of its relays, and stores what this device lacked. */
export async function runHistoryAudit(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  { channels, onProgress, signal, sinceMs = 0 }: HistoryAuditRunOptions,
): Promise<HistoryAuditReport> {
  onProgress({ phase: 'control', done: 0, total: 1 });
  const control = await readControl(pool, community, signal);
  const silent = new Set<RelayUrl>();
  const sweeps: ChannelSweep[] = [];
  for (const [done, channel] of channels.entries()) {
    signal.throwIfAborted();
    onProgress({ phase: 'channels', done, total: channels.length, label: `#${channel.name}` });
    sweeps.push(await sweepChannel(channel, { pool, community, sinceMs, silent, signal }));
  }
  return buildHistoryAuditReport({ communityIdHex: community.idHex, control, channels: sweeps, nowMs: nowMs() });
}

async function readControl(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  signal: AbortSignal,
): Promise<ControlAuditSummary> {
  const relays = { relay: (url: string) => relayWith(pool.relay(url), { signal }) };
  await abortable(readWholeControlPlane(relays, community, { silentMs: SILENT_MS }), signal);
  const state = await newestControlState(community);
  return {
    incompleteEntities: [...state.incomplete],
    truncated: isControlPlaneTruncated(community),
    quorum: hasControlPlaneQuorum(community),
    relays: community.relays.map((url) => ({ url, failed: !isControlPlaneReachedOn(community, url) })),
    channelCount: state.channels.size,
    memberCount: state.roster.grants.length,
  };
}
