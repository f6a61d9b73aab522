/*
 * Reads the group list from the device and from the relays. bootGroupList answers from the device
 * alone: the saved copy, or else the newest edition in the event store. loadGroupList asks the
 * relays, compares the result with the cached list and the saved copy, and saves the winner if it
 * is readable. Editions that aren't parsed yet go through readEdition, which opens the private
 * tags and parses them with the public ones.
 */
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { isNewerReplaceable, pickNewestReplaceable, queryStoreByAuthor } from '../own/editions.ts';
import { openPrivateTags } from '../own/private-tags.ts';
import { readList, type ListAccess } from '../own/read-list.ts';
import type { ListData } from '../own/use-own-list.ts';
import { readCachedGroupList, saveGroupListCopy } from './group-list-copy.ts';
import { GROUP_LIST_KIND, parseGroupListTags, type GroupList, type SplitTags } from './group-list.ts';

const READ_TIMEOUT_MS = 8_000;
const LIST_NAME = 'group list';

interface ReadGroupList extends GroupList, ListData {
  readonly decryptFailed: boolean;
}

export interface GroupListData extends ReadGroupList {
  /** Whether every relay has answered and the newest edition is readable. */
  readonly wireReady: boolean;
}

/** `undefined` when the private part can't be read. */
export async function openGroupListTags(event: Rumor | undefined, signer: Signer): Promise<SplitTags | undefined> {
  const part = await openPrivateTags(event, signer, LIST_NAME);
  return part && { publicTags: event?.tags ?? [], privateTags: part.tags };
}

/** What is stored on this device, to be shown before any relay has answered. */
export async function bootGroupList({ eventStore, user }: ListAccess): Promise<GroupListData | undefined> {
  const copy = await readCachedGroupList(user.pubkey);
  // The copy holds parsed lists, so the signer isn't needed to decrypt anything.
  if (copy) return { ...copy, decryptFailed: false, wireReady: false };
  const { events } = await queryStoreByAuthor(eventStore, user.pubkey, [GROUP_LIST_KIND]);
  const stored = pickNewestReplaceable(events, user.pubkey, GROUP_LIST_KIND);
  return stored && { ...(await readEdition(stored, user.signer)), wireReady: false };
}

/** An unreadable edition never replaces a readable one. */
export async function loadGroupList(
  access: ListAccess,
  cached: GroupListData | undefined,
  signal?: AbortSignal,
): Promise<GroupListData> {
  const { pubkey, signer } = access.user;
  const [{ newest, isComplete }, copy] = await Promise.all([
    readList(access, GROUP_LIST_KIND, { isShown: true, timeoutMs: READ_TIMEOUT_MS, signal }),
    readCachedGroupList(pubkey),
  ]);
  const fresh = await readEdition(newest, signer);
  const known = newerOf(cached, copy && { ...copy, decryptFailed: false });
  // A known list also wins when the relays return nothing, or nothing newer. With a readable
  // edition of 1,000 and an unreadable one of 2,000, the list of 1,000 stays.
  const isKnownBetter = known?.event && (fresh.decryptFailed || !newest || !isNewerReplaceable(newest, known.event));
  const list = isKnownBetter ? known : fresh;
  if (list.event && !list.decryptFailed) void saveGroupListCopy(pubkey, { ...list, event: list.event });
  // Judged by the fresh edition, not by the list returned, so falling back to a known list after a
  // failed decryption reports false.
  return { ...list, wireReady: isComplete && !fresh.decryptFailed };
}

async function readEdition(event: Rumor | undefined, signer: Signer): Promise<ReadGroupList> {
  const tags = await openGroupListTags(event, signer);
  // If decryption fails, the public tags alone still give a partial list.
  const list = parseGroupListTags(tags ? [...tags.publicTags, ...tags.privateTags] : (event?.tags ?? []));
  return { ...list, event: event ?? null, decryptFailed: !tags };
}

function newerOf(cached: ReadGroupList | undefined, copy: ReadGroupList | undefined): ReadGroupList | undefined {
  // An unreadable cached list is no candidate, so the copy can take its place.
  const shown = cached?.event && !cached.decryptFailed ? cached : undefined;
  return copy?.event && isNewerReplaceable(copy.event, shown?.event ?? undefined) ? copy : shown;
}
