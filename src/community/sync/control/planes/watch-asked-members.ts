import { sleep, steadyMs } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { communityGuestbookScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { Community } from '#src/community/protocol/types.ts';
import {
  askedMembers,
  formerGuestbooksReady,
  isListedAfter,
  isSearchStuck,
  newestUnreadList,
  noteSearch,
  subscribeAskedMembers,
} from './former-guestbooks.ts';
import { releaseAuthors } from './held-authors.ts';

/** Loaded late, because no screen waits for former members. */
const loadReading = lazyModule('page', () => import('./read-former-guestbooks.ts'));

type Pool = Pick<RelayPool, 'relay' | 'relays'>;

/** Collects requests: a screen asks for many people at a time, and several screens for the same ones. */
const GATHER_MS = 100;
const RETRY_MS = 60_000;
/** If no relay has sent anything for this long, the search won't succeed soon. */
const SILENT_MS = 3_000;

const searches = new Map<CommunityId, Promise<void>>();

/** Looks up the people who are asked for and whom no list names that was read so far. */
export function watchAskedMembers(pool: Pool, community: Community): Release {
  const check = () => {
    if (askedMembers(community.idHex).size > 0) lookUp(pool, community).catch(() => {}); // The next check tries again.
  };
  void formerGuestbooksReady(community.idHex).then(check);
  const stop = subscribeAskedMembers((idHex) => idHex === community.idHex && check());
  const timer = setInterval(check, RETRY_MS);
  return () => {
    stop();
    clearInterval(timer);
  };
}

function lookUp(pool: Pool, community: Community): Promise<void> {
  const { idHex } = community;
  const pending = searches.get(idHex) ?? search(pool, community).finally(() => searches.delete(idHex));
  searches.set(idHex, pending);
  return pending;
}

async function search(pool: Pool, community: Community): Promise<void> {
  const { idHex } = community;
  const asked = askedMembers(idHex);
  void releaseWithoutRelays(pool, community);
  await sleep(GATHER_MS);
  const { readFormerGuestbooks } = await loadReading();
  while (asked.size > 0) {
    let people: readonly Pubkey[] = [];
    const isDone = await readFormerGuestbooks(pool, community, (given, { epoch }) => {
      // More people may have been asked for while a list was read.
      people = [...asked];
      return epoch === 0n || people.every((member) => isListedAfter(given, member, epoch));
    });
    const isNews = isSearchStuck(idHex) === isDone;
    noteSearch(idHex, isDone);
    if (isNews) announceWireScopes([communityGuestbookScope(idHex)]);
    if (!isDone) return;
    if (newestUnreadList(community) === undefined) asked.clear();
    for (const member of people) asked.delete(member);
  }
}

async function releaseWithoutRelays({ relays }: Pool, { idHex, relays: urls }: Community): Promise<void> {
  await sleep(SILENT_MS);
  if (urls.every((url) => steadyMs() - (relays.get(url)?.heardMs ?? -Infinity) > SILENT_MS)) releaseAuthors(idHex);
}
