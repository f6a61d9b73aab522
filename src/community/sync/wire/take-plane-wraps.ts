import type { NostrEvent } from '#src/core/contracts/events.ts';
import { channelRekeysScope, communityRekeyScope, PLANE_SCOPES } from '#src/core/names/wire-scopes.ts';
import type { WireOutcome } from '#src/core/wire/types.ts';
import { tagValue } from '#src/chat/timeline/fold/tags.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { markJunkWraps } from '../control/planes/junk-wraps.ts';
import { sortWraps } from '../control/planes/open-wraps.ts';
import { markPlaneWrapsSeen } from '../store/seen-wraps.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { holdNewWraps } from './new-wraps.ts';
import type { WirePlaneInput } from './types.ts';

function scopesOf({ communityIdHex: id, plane }: WirePlaneInput, rows: readonly PlainRumor[]): string[] {
  if (rows.length === 0) return [];
  if (plane !== 'rekey') return [PLANE_SCOPES[plane](id)];
  const isRoot = ({ tags }: PlainRumor) => tagValue(tags, 'scope') === ROOT_SCOPE_HEX;
  return [
    ...(rows.some(isRoot) ? [communityRekeyScope(id)] : []),
    ...(rows.every(isRoot) ? [] : [channelRekeysScope(id)]),
  ];
}

/** Opens and stores what came of a community beside its channels. */
export async function takePlaneWraps(input: WirePlaneInput, wraps: readonly NostrEvent[]): Promise<WireOutcome> {
  const { communityIdHex, groups, plane, refounded } = input;
  const held = await holdNewWraps(wraps);
  try {
    const { junk, rows } = await sortWraps(held.wraps, groups);
    const isStored = await ingestPlaneRumors(communityIdHex, rows, plane, { refounded });
    markJunkWraps(junk);
    if (isStored) markPlaneWrapsSeen([...junk, ...rows.map(({ wrapId }) => wrapId)]);
    return { scopes: scopesOf(input, rows), incomplete: !isStored };
  } finally {
    held.release();
  }
}
