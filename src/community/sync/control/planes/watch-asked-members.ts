import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { askedMembers, formerGuestbooksReady, noteSearch, subscribeAskedMembers } from './former-guestbooks.ts';

/** Loaded late, because no screen waits for former members. */
const loadSearch = lazyModule('page', () => import('./look-up-members.ts'));

const RETRY_MS = 60_000;

/** Looks up the people who are asked for and whom no list names that was read so far. */
export function watchAskedMembers(pool: Pick<RelayPool, 'relay' | 'relays'>, community: Community): Release {
  const check = () => {
    if (askedMembers(community.idHex).size === 0) return;
    loadSearch()
      .then(({ lookUpMembers }) => lookUpMembers(pool, community))
      .catch(() => noteSearch(community.idHex, false)); // The next check tries again.
  };
  void formerGuestbooksReady(community.idHex).then(check);
  const stop = subscribeAskedMembers((idHex) => idHex === community.idHex && check());
  const timer = setInterval(check, RETRY_MS);
  return () => {
    stop();
    clearInterval(timer);
  };
}
