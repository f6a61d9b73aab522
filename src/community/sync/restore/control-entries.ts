// Restores the community's control entries. Every manager can restore those of others, because they keep their authors'
// signatures.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowSeconds } from '#src/core/clock.ts';
import type { CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { rewrapPlainSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { controlWriteKeysAt } from '#src/community/protocol/editions/control-write-keys.ts';
import { editionsToCarry } from '#src/community/protocol/fold/editions-to-carry.ts';
import { isRootVoucher } from '#src/community/protocol/fold/root-voucher.ts';
import { isCommunityManager } from '#src/community/protocol/roster/member-permissions.ts';
import type {
  Community,
  ControlEdition,
  ControlState,
  OpenedRumorRow,
  StreamKey,
} from '#src/community/protocol/types.ts';
import { loadControlEditions } from '../control/load-control-editions.ts';
import { PAGE_WRAPS } from '../control/planes/walk-plane-pages.ts';
import { waitForTurn } from '../duties/backstop-delay.ts';
import { controlSnapshotIds, markControlSnapshot } from '../store/control-snapshot-marks.ts';
import { getCachedSeal } from '../store/seal-cache.ts';
import { findMissingAtAddresses } from './find-missing-at-addresses.ts';
import type { OwedRumor, RestoreContext, RestorePart } from './types.ts';

export const controlEntries: RestorePart = {
  listOwed,
  findMissing,
  easilyRead: 1_000,
  waitForTurn: ({ control, me, signal }) => waitForTurn(control, me, signal),
};

async function listOwed(context: RestoreContext) {
  const { community, control, me } = context;
  const { heldRoots, idHex } = community;
  if (!isCommunityManager(control.roster, me, control.ownerHex)) return { owed: [], hasMore: false };
  const needed = neededEditions(community, control, await loadControlEditions(idHex));
  const owed: OwedRumor[] = [];
  for (const root of heldRoots) {
    const [streamKey] = controlWriteKeysAt(community, root);
    if (!streamKey) continue;
    const all = Array.from(needed, ({ createdAt, opened }) => owedAt(idHex, streamKey, opened.rumorId, createdAt));
    // Before the first key change, everything this device has read was at this address.
    const stoodThere = community.rootEpoch === 0n ? undefined : await controlSnapshotIds(idHex, streamKey.pk);
    if (community.rootEpoch === 0n) owed.push(...all);
    else if (stoodThere) owed.push(...all.filter(({ rumorId }) => stoodThere.has(rumorId)));
    // This address hasn't been read before. The next check will know what is there.
    else await findMissing(context, all);
  }
  return { owed, hasMore: false };
}

/** Records what is at an address, because for former roots nothing else is ever restored. */
function findMissing(context: RestoreContext, owed: readonly OwedRumor[], sinceSecs?: number) {
  const onOpened = (rows: readonly OpenedRumorRow[]) => markControlSnapshot(context.community.idHex, rows);
  return findMissingAtAddresses(context, owed, { pageWraps: PAGE_WRAPS, sinceSecs, onOpened });
}

/** Devices that read for the first time follow each entity from its first version, and stop where one is missing. */
function neededEditions(
  { id }: Community,
  state: ControlState,
  known: readonly ControlEdition[],
): ReadonlySet<ControlEdition> {
  const byHash = new Map(known.map((edition) => [bytesToHex(edition.selfHash), edition]));
  const vouchers = known.filter(
    (edition) => isRootVoucher(edition) && isCommunityManager(state.roster, edition.author, state.ownerHex),
  );
  const needed = new Set<ControlEdition>();
  for (const newest of [...editionsToCarry(state, known, id), ...vouchers]) {
    let edition = byHash.get(bytesToHex(newest.selfHash));
    while (edition && !needed.has(edition)) {
      needed.add(edition);
      edition = edition.prevHash && byHash.get(bytesToHex(edition.prevHash));
    }
  }
  return needed;
}

const owedAt = (idHex: CommunityId, streamKey: StreamKey, rumorId: EventId, createdAt: number): OwedRumor => ({
  rumorId,
  createdAt,
  streamKey,
  wrap: async () => {
    const seal = await getCachedSeal(idHex, rumorId);
    return seal && rewrapPlainSeal(seal, streamKey, nowSeconds());
  },
});
