// The time at which a key ended is stated by the member who replaced it, and can be a lie. So messages that members
// have written under it since then are still kept when the history is read.
import { type GivenRoots, givenRoots, isPresentListWhole } from '#src/community/protocol/guestbook/given-roots.ts';
import { oldKeyRule } from '#src/community/protocol/rules/old-key-rule.ts';
import type {
  Community,
  CommunityChannel,
  ControlState,
  OpenedRumorRow,
  PlainRumor,
} from '#src/community/protocol/types.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { loadFoldedControlState } from '../control/fold-control.ts';
import { formerGuestbooksReady, givenSoFar } from '../control/planes/former-guestbooks.ts';
import { fillGuestbookAddresses } from '../store/guestbook-addresses.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { recallLateRow } from './opened-wraps.ts';

/** Returns the late messages by members, among wraps that have just been opened. */
export async function lateRowsOfMembers(
  community: Community,
  { idHex }: Pick<CommunityChannel, 'idHex'>,
  wraps: readonly { readonly id: string }[],
): Promise<OpenedRumorRow[]> {
  const late = wraps.flatMap(({ id }) => recallLateRow(id, idHex) ?? []);
  if (late.length === 0) return [];
  const { given, standingOf } = await storedOldKeyRules(community);
  // Screens judge the messages again when the member lists have arrived.
  if (!given) return late;
  const standing = standingOf(idHex);
  return late.filter(
    (row) => row.kind === DELETION_KIND || standing?.(row) !== 'late' || given.isOpen?.(row.author) === true,
  );
}

/**
 * Based on the member lists that this device has. `given` is `undefined` until the current list is complete; then only
 * dates decide.
 */
export async function storedOldKeyRules(community: Community) {
  const stored = await loadPlaneRumors(community.idHex, 'guestbook');
  const state = await loadFoldedControlState(community.idHex);
  await formerGuestbooksReady(community.idHex);
  const given = givenSoFar(community, givenBy(community, await fillGuestbookAddresses(community, stored), state));
  return { given, standingOf: (channelId: ChannelId) => oldKeyRule(community, channelId, given, state) };
}

const known = new WeakMap<
  readonly PlainRumor[],
  { readonly state: ControlState | undefined; readonly given: GivenRoots | undefined }
>();

/**
 * Returns `undefined` until the member list of the current root is complete. The first root has none, so nobody counts
 * as unknown under it.
 */
function givenBy(
  community: Community,
  rumors: readonly PlainRumor[],
  state: ControlState | undefined,
): GivenRoots | undefined {
  const before = known.get(rumors);
  if (before?.given && before.state === state) return before.given;
  const banned = state?.banned;
  const isListed = community.rootEpoch > 0n && isPresentListWhole(community, rumors);
  const given = isListed ? givenRoots(community, rumors, banned) : undefined;
  known.set(rumors, { state, given });
  return given;
}
