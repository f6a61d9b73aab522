import { BoundedMap } from '#src/core/bounded-map.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import {
  emptyCreatorInviteList,
  mergeCreatorInviteLists,
} from '#src/community/protocol/invites/creator-invite-list.ts';
import type { CreatorInviteList, InviteLinkEntry, InviteTombstone } from '#src/community/protocol/invites/types.ts';
import { INVITE_LIST_KIND } from '#src/community/protocol/kinds.ts';

export interface FoldedCreatorInvites {
  readonly list: CreatorInviteList;
  /** Timestamp of the newest edition, in seconds; 0 without one. */
  readonly newestCreatedAt: number;
  /** Whether the newest edition couldn't be decrypted. */
  readonly isUnreadable: boolean;
  /** Whether the newest edition contains everything from the others. */
  readonly isWhole: boolean;
}

/** Merges the editions from several relays, since each may have been written by another device of the account. */
export async function foldCreatorInvites(
  events: readonly NostrEvent[],
  user: SignedInUser,
): Promise<FoldedCreatorInvites> {
  const distinct = new Map(events.map((event) => [event.id, event]));
  const editions = [...distinct.values()]
    .filter(({ kind, pubkey }) => kind === INVITE_LIST_KIND && pubkey === user.pubkey)
    .toSorted((a, b) => a.created_at - b.created_at || (a.id < b.id ? 1 : -1));
  const lists = await Promise.all(editions.map((edition) => openCreatorInvites(edition, user)));
  const list = joinLists(lists);
  return {
    list,
    newestCreatedAt: editions.at(-1)?.created_at ?? 0,
    isUnreadable: editions.length > 0 && lists.at(-1) === undefined,
    isWhole: isSameList(joinLists(lists.slice(-1)), list),
  };
}

export const isSameList = (a: CreatorInviteList, b: CreatorInviteList): boolean =>
  JSON.stringify(a) === JSON.stringify(b);

const joinLists = (lists: readonly (CreatorInviteList | undefined)[]): CreatorInviteList =>
  lists.reduce<CreatorInviteList>(
    (merged, list) => (list ? mergeCreatorInviteLists(merged, list) : merged),
    emptyCreatorInviteList,
  );

/**
 * Caches decrypted lists by event id. A remote signer may prompt the user every time, and relays return the same
 * edition for weeks.
 */
const opened = new BoundedMap<string, CreatorInviteList>(32);

async function openCreatorInvites(
  { content, id }: Pick<NostrEvent, 'content' | 'id'>,
  { pubkey, signer }: SignedInUser,
): Promise<CreatorInviteList | undefined> {
  const known = opened.get(id);
  if (known || !content || !signer.nip44) return known;
  try {
    // Contains secrets, so it must not be stored in the decryption cache.
    const stored = parseJsonObject(await signer.nip44.decrypt(pubkey, content, { cache: false }));
    if (!stored) return undefined;
    const list = {
      ...stored,
      entries: listOf<InviteLinkEntry>(stored.entries),
      tombstones: listOf<InviteTombstone>(stored.tombstones),
    };
    registerExitReset('creator invite lists', () => opened.clear());
    opened.set(id, list);
    return list;
  } catch {
    return undefined; // Encrypted with another key, or refused by the signer.
  }
}

const listOf = <Item>(value: unknown): Item[] => (Array.isArray(value) ? (value as Item[]) : []);
