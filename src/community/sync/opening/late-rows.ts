// When a key ended says whoever has replaced it, and that may be a lie. What members have written under it since then is read
// all the same, by whoever reads the history.
import { bytesToHex } from '@noble/hashes/utils.js';
import { type GivenRoots, givenRoots } from '#src/community/protocol/guestbook/given-roots.ts';
import { guestbookAuthorityMap } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { GUESTBOOK_SNAPSHOT_KIND } from '#src/community/protocol/kinds.ts';
import { oldKeyRule } from '#src/community/protocol/rules/old-key-rule.ts';
import type { Community, CommunityChannel, OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';
import { loadFoldedControlState } from '../control/fold-control.ts';
import { fillGuestbookAddresses } from '../store/guestbook-addresses.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { recallLateRow } from './opened-wraps.ts';

/** Of wraps that have just been opened. */
export async function lateRowsOfMembers(
  community: Community,
  { idHex }: Pick<CommunityChannel, 'idHex'>,
  wraps: readonly { readonly id: string }[],
): Promise<OpenedRumorRow[]> {
  const late = wraps.flatMap(({ id }) => recallLateRow(id, idHex) ?? []);
  if (late.length === 0) return [];
  const stored = await loadPlaneRumors(community.idHex, 'guestbook');
  const given = givenSoFar(community, await fillGuestbookAddresses(community, stored));
  const isPrivate = community.privateChannels.some(({ id }) => bytesToHex(id) === idHex);
  // Screens judge again, when the list of members is there.
  if (!given && !isPrivate) return late;
  const standingOf = oldKeyRule(community, idHex, given, await loadFoldedControlState(community.idHex));
  return late.filter((row) => standingOf?.(row) !== 'late');
}

const known = new WeakMap<readonly PlainRumor[], GivenRoots>();

/** Nothing before the list of the present root has begun to arrive. */
function givenSoFar(community: Community, rumors: readonly PlainRumor[]): GivenRoots | undefined {
  const before = known.get(rumors);
  if (before) return before;
  const { live } = guestbookAuthorityMap(community);
  const isListed = rumors.some(
    ({ author, kind, streamPk }) =>
      kind === GUESTBOOK_SNAPSHOT_KIND && streamPk === live.pk && author === live.refounder,
  );
  if (!isListed) return undefined;
  const given = givenRoots(community, rumors);
  known.set(rumors, given);
  return given;
}
