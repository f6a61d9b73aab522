import type { NostrEvent } from '#src/core/contracts/events.ts';
import { communityControlScope, communityGuestbookScope } from '#src/core/names/wire-scopes.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import type { WireOutcome } from '#src/core/wire/types.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import type { OpenedRumorRow, StreamKey } from '#src/community/protocol/types.ts';
import { markPlaneWrapsSeen } from '../store/seen-wraps.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { holdNewWraps } from './new-wraps.ts';
import type { WirePlaneInput } from './types.ts';

/** Opens and stores what came of a community's control entries or of its guestbook. */
export async function takePlaneWraps(input: WirePlaneInput, wraps: readonly NostrEvent[]): Promise<WireOutcome> {
  const held = await holdNewWraps(wraps);
  try {
    const { communityIdHex, groups, plane, refounded } = input;
    const rows = await openWraps(held.wraps, groups);
    const isStored = await ingestPlaneRumors(communityIdHex, rows, plane, { refounded });
    // What can't be opened now never can: its keys were there.
    if (isStored) markPlaneWrapsSeen(held.wraps.map(({ id }) => id));
    const scopeOf = plane === 'control' ? communityControlScope : communityGuestbookScope;
    return { scopes: rows.length > 0 ? [scopeOf(communityIdHex)] : [], incomplete: !isStored };
  } finally {
    held.release();
  }
}

async function openWraps(wraps: readonly NostrEvent[], groups: readonly StreamKey[]): Promise<OpenedRumorRow[]> {
  const rows = await mapInSlices(wraps, (wrap) => {
    const group = groups.find(({ pk }) => pk === wrap.pubkey);
    try {
      return group && openStreamRumor(wrap, group);
    } catch {
      return undefined; // Whoever has the key can write what is no entry.
    }
  });
  return rows.filter((row) => row !== undefined);
}
