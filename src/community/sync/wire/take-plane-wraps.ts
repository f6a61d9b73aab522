import type { NostrEvent } from '#src/core/contracts/events.ts';
import { communityControlScope, communityGuestbookScope, communityRekeyScope } from '#src/core/names/wire-scopes.ts';
import type { WireOutcome } from '#src/core/wire/types.ts';
import { markJunkWraps } from '../control/planes/junk-wraps.ts';
import { sortWraps } from '../control/planes/open-wraps.ts';
import { markPlaneWrapsSeen } from '../store/seen-wraps.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { holdNewWraps } from './new-wraps.ts';
import type { WirePlaneInput } from './types.ts';

const SCOPE_OF = {
  control: communityControlScope,
  guestbook: communityGuestbookScope,
  rekey: communityRekeyScope,
} as const;

/** Opens and stores what came of a community beside its channels. */
export async function takePlaneWraps(input: WirePlaneInput, wraps: readonly NostrEvent[]): Promise<WireOutcome> {
  const { communityIdHex, groups, plane, refounded } = input;
  const held = await holdNewWraps(wraps);
  try {
    const { junk, rows } = await sortWraps(held.wraps, groups);
    const isStored = await ingestPlaneRumors(communityIdHex, rows, plane, { refounded });
    markJunkWraps(junk);
    if (isStored) markPlaneWrapsSeen([...junk, ...rows.map(({ wrapId }) => wrapId)]);
    return { scopes: rows.length > 0 ? [SCOPE_OF[plane](communityIdHex)] : [], incomplete: !isStored };
  } finally {
    held.release();
  }
}
