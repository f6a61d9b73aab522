// The only writer of community stores.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { STREAM_TABLE } from '#src/community/protocol/kinds.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { keysKnown } from '../keys/keys-known.ts';
import { asStoredRumor, communityStore, toUnsignedEvent } from './community-store.ts';
import { markControlSnapshot } from './control-snapshot-marks.ts';
import { noteGuestbookAddresses } from './guestbook-addresses.ts';
import { beginStoring } from './kept-planes.ts';
import type { Plane } from './plane-rumors.ts';
import { cacheSeals } from './seal-cache.ts';
import { bumpStoreRevision } from './store-revision.ts';

/** Without rows that only pretend to belong to the plane. */
export function rowsOfPlane(rows: readonly OpenedRumorRow[], plane: Plane): OpenedRumorRow[] {
  const { kinds, sealKind }: { readonly kinds: readonly number[]; readonly sealKind: number } = STREAM_TABLE[plane];
  return rows.filter(
    (row) => kinds.includes(row.kind) && row.sealKind === sealKind && tagValue(row.tags, 'channel') === undefined,
  );
}

/**
 * Stores the rows that belong to the plane. Resolves to false if something couldn't be stored; its wraps then have to
 * be read again.
 */
export async function ingestPlaneRumors(
  communityIdHex: CommunityId,
  rows: readonly OpenedRumorRow[],
  plane: Plane,
  { refounded = true }: { readonly refounded?: boolean } = {},
): Promise<boolean> {
  const belonging = rowsOfPlane(rows, plane);
  if (plane === 'appData' && belonging.length > 0) await keysKnown(communityIdHex);
  return storeRumors(communityIdHex, belonging, plane, refounded);
}

/** Resolves to whether everything was stored; never rejects. */
export async function storeRumors(
  communityIdHex: CommunityId,
  rows: readonly OpenedRumorRow[],
  plane?: Plane,
  markSnapshot = true,
): Promise<boolean> {
  if (rows.length === 0 || !communityIdHex) return true;
  const changesPastReads = plane !== undefined || rows.some(({ kind }) => kind === DELETION_KIND);
  // Bumped before the write for those who read during it, and afterwards for those who read earlier.
  if (changesPastReads) bumpStoreRevision(communityIdHex);
  const noteStored = plane && beginStoring(communityIdHex, plane, rows.map(asStoredRumor));
  const store = communityStore(communityIdHex);
  const writes = rows.map((row) => store.event(toUnsignedEvent(row)));
  void cacheSeals(communityIdHex, rows);
  if (plane === 'control' && markSnapshot) writes.push(markControlSnapshot(communityIdHex, rows));
  if (plane === 'guestbook') writes.push(noteGuestbookAddresses(communityIdHex, rows));
  const outcomes = await Promise.allSettled(writes);
  noteStored?.();
  if (changesPastReads) bumpStoreRevision(communityIdHex);
  return outcomes.every(({ status }) => status === 'fulfilled');
}
