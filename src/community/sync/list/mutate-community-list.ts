import { syncLog } from '#src/core/debug/sync-log.ts';
import { communityListSeededName } from '#src/core/names/kv-prefixes.ts';
import { communityListChangeLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { translate } from '#src/i18n/translate.ts';
import { applyCommunityListAction } from './apply-list-action.ts';
import { bumpRevisions } from './bump-revisions.ts';
import { readDeviceCopy } from './device-copy.ts';
import { saveDeviceCopy } from './save-device-copy.ts';
import { fetchCommunityListFragments, type FetchedFragments } from './fetch-fragments.ts';
import { heldFragmentCount } from './fragment-set.ts';
import { getListData, type ListAccess, listHomeRelays, setListData } from './list-access.ts';
import { EMPTY_LIST, replayVerdict } from './live-entries.ts';
import { keepNewerTombstones, mergeCommunityLists } from './merge-community-lists.ts';
import { knownCopiesOf, NIP44_UNSUPPORTED, publishCommunityListFragments } from './publish-fragments.ts';
import type { CommunityList, CommunityListAction } from './types.ts';

const UNDECRYPTABLE = {
  id: 'useCommunityList.undecryptable',
  defaultMessage: "Couldn't read the list of your communities, so nothing was saved: you could lose access to them.",
};
const UNCONFIRMED = {
  id: 'useCommunityList.unconfirmed',
  defaultMessage: "Your relays didn't send the list of your communities, so nothing was saved. Try again later.",
};
const INCOMPLETE = {
  id: 'useCommunityList.incomplete',
  defaultMessage:
    'Only {held} of {declared} parts of the list of your communities have arrived, so nothing was saved. Try again later.',
};
const UNREACHABLE = {
  id: 'useCommunityList.unreachable',
  defaultMessage: 'No relay has the list of your communities at the moment, so nothing was saved. Try again later.',
};

/**
 * Changes the published list. Changes run one after another across all tabs, because a concurrent one would undo the
 * other. Rejects with a message for the user if the list couldn't be read completely first.
 */
export const mutateCommunityList = (access: ListAccess, action: CommunityListAction): Promise<CommunityList> =>
  withTabLock(communityListChangeLock(access.user.pubkey), () => mutate(access, action));

async function mutate(access: ListAccess, action: CommunityListAction): Promise<CommunityList> {
  const { localEvents, pool, relays, user } = access;
  if (!user.signer.nip44) throw new Error(translate(NIP44_UNSUPPORTED));
  const fetched = await fetchCommunityListFragments(pool, user, relays, undefined, localEvents);
  await requireConclusive(access, fetched);

  const published = fetched.set?.list ?? EMPTY_LIST;
  const known = await joinKnownLists(access, published);
  if (action.type === 'add' && action.replay) {
    const isSuperseded = replayVerdict(known, action.entry) === 'superseded';
    const verdict = isSuperseded ? 'superseded' : replayVerdict(published, action.entry);
    if (verdict) {
      syncLog('list2', `replayed add ${action.entry.community_id.slice(0, 8)} ${verdict} — not publishing`);
      return known;
    }
  }

  // The change must also override the device's copy, which can be newer than that of the relays.
  const changed = bumpRevisions(known, applyCommunityListAction(known, action));
  const list = bumpRevisions(published, changed);
  const event =
    (await publishCommunityListFragments(pool, user, list, fetched.answered, knownCopiesOf(fetched))) ??
    fetched.set?.newestEvent ??
    getListData(access)?.event;
  const data = {
    event,
    list: keepNewerTombstones(list, getListData(access)?.list),
    repairPending: listHomeRelays(access).some((url) => fetched.failed.includes(url)),
  };
  setListData(access, data);
  await saveDeviceCopy(user.pubkey, data);
  await writeFolded(communityListSeededName(user.pubkey), true);
  return data.list;
}

/** Merges the list on this device with that of the relays. */
export async function joinKnownLists(access: ListAccess, published: CommunityList): Promise<CommunityList> {
  const copy = await readDeviceCopy(access.user.pubkey).catch(() => undefined);
  return [copy?.list, getListData(access)?.list, published].reduce<CommunityList>(
    (list, newer) => (newer ? mergeCommunityLists(list, newer) : list),
    EMPTY_LIST,
  );
}

/** Rejects with a message for the user unless the list was read completely. */
export async function requireConclusive(
  access: ListAccess,
  { answered, set, unreadable }: FetchedFragments,
): Promise<void> {
  if (unreadable) throw new Error(translate(UNDECRYPTABLE));
  if (!listHomeRelays(access).some((url) => answered.includes(url))) throw new Error(translate(UNCONFIRMED));
  if (set && !set.complete) {
    throw new Error(translate(INCOMPLETE, { held: heldFragmentCount(set), declared: set.declared }));
  }
  if (!set && (await wasPublishedBefore(access))) throw new Error(translate(UNREACHABLE));
}

/** Whether this device knows that the account has a list. If so, relays without one have lost it. */
export async function wasPublishedBefore({ user }: Pick<ListAccess, 'user'>): Promise<boolean> {
  if (await readFolded(communityListSeededName(user.pubkey))) return true;
  // If a copy exists but can't be decrypted now, the list exists.
  return readDeviceCopy(user.pubkey).then(
    (copy) => copy?.event !== undefined,
    () => true,
  );
}
