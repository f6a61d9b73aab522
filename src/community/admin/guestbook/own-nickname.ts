import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { latestNicknames, nicknameToCarry } from '#src/community/protocol/guestbook/fold-nicknames.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import type { Community, ControlState, HeldRoot } from '#src/community/protocol/types.ts';
import type { GuestbookState } from '#src/community/sync/control/derive-guestbook-state.ts';
import { guestbookRights } from '#src/community/sync/control/guestbook-context.ts';
import { readFormerGuestbooks } from '#src/community/sync/control/planes/read-former-guestbooks.ts';
import { loadStoredGuestbook } from './guestbook-rumors-query.ts';

/**
 * Like `nicknameToCarry`, but a device that is new in the community also reads the guestbook of the previous root.
 * Rejects if no relay answers. `mayRead`: otherwise, rejects instead of reading.
 */
export async function findNicknameToCarry(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  me: Pubkey,
  state: ControlState,
  timeouts: GuestbookState['timeouts'],
  mayRead = true,
): Promise<ReturnType<typeof nicknameToCarry>> {
  const { mayName } = guestbookRights(state, community.id);
  const livePk = currentGuestbookStreamKey(community).pk;
  const context = { me, livePk, nowMs: nowMs(), banned: state.banned, timeouts, mayName };
  const known = await loadStoredGuestbook(community);
  if (latestNicknames(known, context).has(me)) return nicknameToCarry(known, context);
  const isEnough = (_: unknown, { epoch }: HeldRoot) => epoch < community.rootEpoch - 1n;
  const isRead = mayRead && (await readFormerGuestbooks(pool, community, isEnough));
  if (!isRead) throw new Error('the last guestbook could not be read');
  return nicknameToCarry(await loadStoredGuestbook(community), context);
}
