// All invite links of an account are in one event, and relays limit the size of events. A link that doesn't fit would
// never reach the account's other devices.
import { nowSeconds } from '#src/core/clock.ts';
import type { LoginMethod } from '#src/core/contracts/account.ts';
import { translate } from '#src/i18n/translate.ts';
import {
  expireOldRevocations,
  mergeCreatorInviteLists,
  pruneExpiredInvites,
} from '#src/community/protocol/invites/creator-invite-list.ts';
import type { CreatorInviteList, InviteLinkEntry } from '#src/community/protocol/invites/types.ts';
import { getListData } from '#src/community/sync/list/list-access.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { encryptedFragmentSize } from '#src/community/sync/list/pack-fragments.ts';
import { findSeveredEpoch } from '#src/community/sync/rekey/severed-epoch.ts';
import { changeInviteCopy, readInviteCopy } from './creator-invite-copy.ts';
import type { InviteAccess } from './invite-access.ts';

const LIST_FULL = {
  id: 'useInvites.listFull',
  defaultMessage: 'Your list of invite links is full. Revoke links that you no longer need, or invite people directly.',
};
/** Most relays accept 64 KiB. */
const MAX_EVENT_BYTES = 65_536;
/** Remote signers receive the encrypted list inside another encrypted event. */
const MAX_REMOTE_SIGNER_BYTES = 38_912;

/** Rejects with a message for the user if the account's list has no room for the link. */
export async function requireRoomForLink(access: InviteAccess, link: InviteLinkEntry): Promise<void> {
  const { method, pubkey } = access.user;
  const hasRoom = ({ list }: { readonly list: CreatorInviteList }) =>
    fits(mergeCreatorInviteLists(list, { entries: [link], tombstones: [] }), method);
  if (hasRoom(await readInviteCopy(pubkey)) || hasRoom(await dropOldRevocations(access))) return;
  throw new Error(translate(LIST_FULL));
}

function fits(list: CreatorInviteList, method: LoginMethod): boolean {
  const text = JSON.stringify(pruneExpiredInvites(list, nowSeconds()));
  const size = encryptedFragmentSize(new TextEncoder().encode(text).length);
  return size <= (method === 'bunker' ? MAX_REMOTE_SIGNER_BYTES : MAX_EVENT_BYTES);
}

/** Relays only lose them with the next edition of the list. */
async function dropOldRevocations(access: InviteAccess) {
  const communities = (getListData(access)?.list.entries ?? []).flatMap((entry) => communityFromEntry(entry) ?? []);
  const severed = await Promise.all(
    communities.map(async (community) => {
      const epoch = await findSeveredEpoch(access.pool, community).catch(() => 0n);
      return [community.idHex, epoch] as const;
    }),
  );
  return changeInviteCopy(access, ({ list, ...copy }) => ({
    ...copy,
    list: expireOldRevocations(list, new Map(severed), nowSeconds()),
  }));
}
