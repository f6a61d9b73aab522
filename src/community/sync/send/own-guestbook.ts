// What a community's guestbook says about the sender: time-outs, and kicks since they received a writer key. Loaded in
// advance, because a message must be shown immediately.
import { nowMs } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { foldTimeouts, isTimeoutActive } from '#src/community/protocol/guestbook/fold-timeouts.ts';
import { guestbookHistory } from '#src/community/protocol/guestbook/guestbook-history.ts';
import type { GuestbookHistory } from '#src/community/protocol/guestbook/types.ts';
import { GUESTBOOK_SNAPSHOT_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { guestbookCoalesceOptions, guestbookRights } from '../control/guestbook-context.ts';
import { watchStoredPlanes } from '../control/watch-stored-planes.ts';
import { fillGuestbookAddresses } from '../store/guestbook-addresses.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { storeRevision } from '../store/store-revision.ts';

export interface OwnGuestbook {
  readonly member: Pubkey;
  readonly revision: number;
  /** The rumors about this member. */
  readonly rumors: readonly PlainRumor[];
}

const known = new Map<CommunityId, OwnGuestbook>();

/** Resolves immediately to the last result and refreshes it in the background. The first call has to wait. */
export async function readOwnGuestbook(community: Community, member: Pubkey): Promise<OwnGuestbook> {
  const kept = known.get(community.idHex);
  const reading = refreshOwnGuestbook(community, member);
  if (kept?.member !== member) return reading;
  reading.catch(() => {}); // The last result stays valid.
  return kept;
}

export async function refreshOwnGuestbook(community: Community, member: Pubkey): Promise<OwnGuestbook> {
  const { idHex } = community;
  registerExitReset('own guestbooks', () => known.clear());
  watchStoredPlanes(idHex);
  const kept = known.get(idHex);
  const revision = storeRevision(idHex);
  if (kept?.member === member && kept.revision === revision) return kept;
  const rumors = (await loadPlaneRumors(idHex, 'guestbook')).filter((rumor) => isAbout(rumor, member));
  const entry = { member, revision, rumors: await fillGuestbookAddresses(community, rumors) };
  known.set(idHex, entry);
  return entry;
}

/** The end of the member's time-out, in unix seconds. */
export function ownTimeoutEnd(
  { member, rumors }: OwnGuestbook,
  { id }: Community,
  state: ControlState,
): number | undefined {
  const { banned, ownerHex } = state;
  const timeouts = foldTimeouts(rumors, { ...guestbookRights(state, id), nowMs: nowMs(), banned, ownerHex });
  const timeout = timeouts.get(member);
  return timeout && isTimeoutActive(timeout, nowMs()) ? timeout.until : undefined;
}

export const ownHistory = (
  { rumors }: OwnGuestbook,
  community: Community,
  state: ControlState | undefined,
): GuestbookHistory => guestbookHistory(rumors, guestbookCoalesceOptions(community, state, nowMs()));

const isAbout = ({ author, kind, tags }: PlainRumor, member: Pubkey): boolean =>
  author === member ||
  kind === GUESTBOOK_SNAPSHOT_KIND ||
  tags.some(([name, target]) => name === 'p' && target?.toLowerCase() === member);
