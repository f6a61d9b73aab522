import type { NostrEvent } from '#src/core/contracts/events.ts';
import { PLANE_SCOPES } from '#src/core/names/wire-scopes.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import type { WireOutcome } from '#src/core/wire/types.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { markJunkWraps } from '../control/planes/junk-wraps.ts';
import { sortWraps } from '../control/planes/open-wraps.ts';
import { markPlaneWrapsSeen } from '../store/seen-wraps.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { noteKeyNews, noteKeyWraps, rekeyScopes } from './check-keys.ts';
import { holdNewWraps } from './new-wraps.ts';
import type { WirePlaneInput } from './types.ts';

/**
 * There can be thousands of these. The database stores in the order of requests, so with all of them requested at the
 * same time, the next message would have to wait.
 */
const STORED_IN_TURN: ReadonlySet<WirePlaneInput['plane']> = new Set(['control', 'guestbook']);

function scopesOf({ communityIdHex: id, plane }: WirePlaneInput, rows: readonly PlainRumor[]): string[] {
  if (rows.length === 0) return [];
  return plane === 'rekey' ? rekeyScopes(id, rows) : [PLANE_SCOPES[plane](id)];
}

/** Opens and stores what arrived for a community outside of its channels. */
export function takePlaneWraps(input: WirePlaneInput, wraps: readonly NostrEvent[]): Promise<WireOutcome> {
  const taking = take(input, wraps);
  if (input.plane === 'rekey') noteKeyWraps(input.communityIdHex, taking);
  return taking;
}

async function take(input: WirePlaneInput, wraps: readonly NostrEvent[]): Promise<WireOutcome> {
  const { communityIdHex, groups, plane, refounded } = input;
  const held = await holdNewWraps(wraps);
  try {
    const { junk, rows } = await sortWraps(held.wraps, groups);
    const store = () => ingestPlaneRumors(communityIdHex, rows, plane, { refounded });
    const isStored = await (STORED_IN_TURN.has(plane)
      ? runSerialByKey(`store ${plane} ${communityIdHex}`, store)
      : store());
    markJunkWraps(junk);
    if (plane === 'rekey') noteKeyNews(communityIdHex, held.wraps.length, rows);
    if (isStored) markPlaneWrapsSeen([...junk, ...rows.map(({ wrapId }) => wrapId)]);
    return { scopes: scopesOf(input, rows), incomplete: !isStored };
  } finally {
    held.release();
  }
}
