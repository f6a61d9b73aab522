import type { NostrEvent } from '#src/core/contracts/events.ts';
import { isRevocationMarker } from '#src/community/protocol/invites/bundle-events.ts';
import { inviteTombstoneOf } from '#src/community/protocol/invites/creator-invite-list.ts';
import type { InviteLinkEntry } from '#src/community/protocol/invites/types.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { newestControlState } from '../community-access.ts';
import { updateCreatorInviteList } from './creator-invite-list.ts';
import type { InviteAccess } from './invite-access.ts';
import { newestLinkEvents } from './newest-link-events.ts';
import { linkSignerOf } from './revoke-invite-links.ts';

/**
 * Finds revoked links that the account or the community still lists, because the page was closed or a relay was busy
 * while they were revoked. Removes them from the account's list. `own`: its links to this community. Rejects if no relay
 * answered.
 */
export async function endRevokedLinks(
  access: InviteAccess,
  own: readonly InviteLinkEntry[],
): Promise<ReadonlySet<Hex64 | undefined>> {
  const { registriesByCreator } = await newestControlState(access.community);
  const registered = registriesByCreator.get(access.user.pubkey) ?? [];
  const listed = new Set([...registered, ...own.flatMap((link) => linkSignerOf(link) ?? [])]);
  const { newest } = await newestLinkEvents(access, [...listed], 'later');
  const revoked = new Set<Hex64 | undefined>([...listed].filter((link) => isRevoked(newest.get(link))));
  const tombstones = own.filter((link) => revoked.has(linkSignerOf(link))).map(inviteTombstoneOf);
  // The device stores them first. If no relay accepts them now, the next read of the list publishes them.
  if (tombstones.length > 0) await updateCreatorInviteList(access, { tombstones }).catch(() => {});
  return revoked;
}

const isRevoked = (event: NostrEvent | undefined): boolean => event !== undefined && isRevocationMarker(event);
