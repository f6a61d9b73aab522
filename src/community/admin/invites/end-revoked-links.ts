import { INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import { queryRelaySet } from '#src/core/relay/relay-set-query.ts';
import { isRevocationMarker } from '#src/community/protocol/invites/bundle-events.ts';
import { inviteTombstoneOf } from '#src/community/protocol/invites/creator-invite-list.ts';
import type { InviteLinkEntry } from '#src/community/protocol/invites/types.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { NO_ANSWER } from '#src/community/sync/mail/read-mail.ts';
import { newestControlState } from '../community-access.ts';
import { readBundleHead } from '../join/bundle-heads.ts';
import { updateCreatorInviteList } from './creator-invite-list.ts';
import type { InviteAccess } from './invite-access.ts';
import { linkSignerOf } from './revoke-invite-links.ts';

const RELAY_TIMEOUT_MS = 8_000;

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
  const revoked = await findRevoked(access, [...listed]);
  const tombstones = own.filter((link) => revoked.has(linkSignerOf(link))).map(inviteTombstoneOf);
  // The device stores them first. If no relay accepts them now, the next read of the list publishes them.
  if (tombstones.length > 0) await updateCreatorInviteList(access, { tombstones }).catch(() => {});
  return revoked;
}

/** Only the link's own key proves that it was revoked: another device may have created links that no list has yet. */
async function findRevoked(
  { community, pool }: InviteAccess,
  signers: readonly Hex64[],
): Promise<ReadonlySet<Hex64 | undefined>> {
  if (signers.length === 0) return new Set();
  const filter = { kinds: [INVITE_BUNDLE_KIND], authors: signers, '#d': [''] };
  const timeoutMs = RELAY_TIMEOUT_MS;
  const { answered, events } = await queryRelaySet(pool, community.relays, [filter], undefined, { timeoutMs });
  if (answered.length === 0) throw new Error(NO_ANSWER);
  const heads = await Promise.all(signers.map(readBundleHead));
  const newestFirst = [...events, ...heads.flatMap((head) => head ?? [])].toSorted(
    (a, b) => b.created_at - a.created_at,
  );
  const isRevoked = (signer: Hex64) => {
    const newest = newestFirst.find(({ pubkey }) => pubkey === signer);
    return newest !== undefined && isRevocationMarker(newest);
  };
  return new Set(signers.filter(isRevoked));
}
