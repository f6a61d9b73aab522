import { sleep, steadyMs } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { communityGuestbookScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { askedMembers, isListedAfter, isSearchStuck, newestUnreadList, noteSearch } from './former-guestbooks.ts';
import { releaseAuthors } from './held-authors.ts';
import { readFormerGuestbooks } from './read-former-guestbooks.ts';

type Pool = Pick<RelayPool, 'relay' | 'relays'>;

/** Collects requests: a screen asks for many people at a time, and several screens for the same ones. */
const GATHER_MS = 100;
/** If no relay has sent anything for this long, the search won't succeed soon. */
const SILENT_MS = 3_000;

const searches = new Map<CommunityId, Promise<void>>();

/** Looks up the people who are asked for, starting with the newest list that hasn't been read. */
export function lookUpMembers(pool: Pool, community: Community): Promise<void> {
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
