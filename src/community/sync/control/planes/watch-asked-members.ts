import { sleep } from '#src/core/clock.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { askedMembers, formerGuestbooksReady, subscribeAskedMembers } from './former-guestbooks.ts';

/** Nobody waits for those who have left. */
const loadReading = lazyModule('page', () => import('./read-former-guestbooks.ts'));

type Pool = Pick<RelayPool, 'relay'>;

/** A screen asks for many at a time, and several screens for the same. */
const GATHER_MS = 100;
const RETRY_MS = 60_000;

const waiting = new Map<CommunityId, Promise<void>>();

/** Looks up whoever is asked for and not named yet. */
export function watchAskedMembers(pool: Pool, community: Community): Release {
  const look = () => {
    if (askedMembers(community.idHex).size > 0) lookUp(pool, community).catch(() => {}); // The next look tries again.
  };
  void formerGuestbooksReady(community.idHex).then(look);
  const stop = subscribeAskedMembers((idHex) => idHex === community.idHex && look());
  const timer = setInterval(look, RETRY_MS);
  return () => {
    stop();
    clearInterval(timer);
  };
}

function lookUp(pool: Pool, community: Community): Promise<void> {
  const { idHex } = community;
  const known = waiting.get(idHex);
  if (known) return known;
  const looking = sleep(GATHER_MS).then(async () => {
    waiting.delete(idHex);
    const { readFormerGuestbooks } = await loadReading();
    const asked = askedMembers(idHex);
    const people = [...asked];
    const isDone = await readFormerGuestbooks(pool, community, (given) => people.every((one) => given.has(one)));
    if (isDone) for (const one of people) asked.delete(one);
  });
  waiting.set(idHex, looking);
  return looking;
}
