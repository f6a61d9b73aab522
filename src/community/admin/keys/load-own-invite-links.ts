import type { NostrEvent } from '#src/core/contracts/events.ts';
import { queryRelaySet } from '#src/core/relay/relay-set-query.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import {
  emptyCreatorInviteList,
  mergeCreatorInviteLists,
} from '#src/community/protocol/invites/creator-invite-list.ts';
import type { CreatorInviteList, InviteLinkEntry } from '#src/community/protocol/invites/types.ts';
import { INVITE_LIST_KIND } from '#src/community/protocol/kinds.ts';
import { type ListAccess, listHomeRelays } from '#src/community/sync/list/list-access.ts';

const TIMEOUT_MS = 8_000;

/** The invite links that the account has made on any of its devices. Fails when no relay could say. */
export async function loadOwnInviteLinks(access: ListAccess): Promise<readonly InviteLinkEntry[]> {
  const { pool, user } = access;
  const filter = { kinds: [INVITE_LIST_KIND], authors: [user.pubkey], limit: 1 };
  const relays = listHomeRelays(access);
  const { answered, events } = await queryRelaySet(pool, relays, [filter], AbortSignal.timeout(TIMEOUT_MS));
  if (answered.length === 0) throw new Error('no relay has answered for the invite links');
  const lists = await Promise.all(events.map((event) => openList(access, event)));
  return lists.reduce(mergeCreatorInviteLists, emptyCreatorInviteList).entries;
}

async function openList({ user: { pubkey, signer } }: ListAccess, { content }: NostrEvent): Promise<CreatorInviteList> {
  const { entries, tombstones } = parseJsonObject((await signer.nip44?.decrypt(pubkey, content)) ?? '') ?? {};
  const listOf = <Item>(value: unknown) => (Array.isArray(value) ? (value as Item[]) : []);
  return { entries: listOf(entries), tombstones: listOf(tombstones) };
}
