import { nowSeconds } from '#src/core/clock.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildInviteBundleEvents } from '#src/community/protocol/invites/bundle-events.ts';
import { entryEpoch, expirySeconds } from '#src/community/protocol/invites/creator-invite-list.ts';
import { InviteError } from '#src/community/protocol/invites/invite-error.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { InviteBundle, InviteLinkEntry } from '#src/community/protocol/invites/types.ts';
import type { Epoch } from '#src/community/protocol/types.ts';
import { newestControlState } from '../community-access.ts';
import { nextBundleSecs, writeBundleHead } from '../join/bundle-heads.ts';
import { openInvite } from '../join/open-invite.ts';
import { readConfirmedInvites } from './creator-invite-list.ts';
import { endRevokedLinks } from './end-revoked-links.ts';
import type { InviteAccess } from './invite-access.ts';
import { removeFromRegistry } from './invite-registry.ts';
import { presentBundle } from './present-bundle.ts';
import { publishToLinkRelays } from './publish-to-link-relays.ts';
import { linkSignerOf } from './revoke-invite-links.ts';

const NOT_ACCEPTED = {
  id: 'useInvites.noRelayAcceptedRefresh',
  defaultMessage: 'No relay accepted the renewed invite link.',
};

/**
 * Updates the account's links to the community's current keys, name and images. Links older than `severedEpoch`, the
 * root epoch of the last lock-out, aren't updated, because the person who was locked out may have one. Links that have
 * ended are removed from the community's list. Rejects without changing any link if another device may have revoked some.
 */
export async function refreshInviteLinks(access: InviteAccess, severedEpoch: Epoch): Promise<void> {
  const { community } = access;
  const { list, isConfirmed } = await readConfirmedInvites(access);
  const own = list.entries.filter(({ community_id }) => community_id === community.idHex);
  const revoked = await endRevokedLinks(access, own);
  const expired = own.filter((entry) => (expirySeconds(entry.expires_at) ?? Infinity) <= nowSeconds());
  const ended = new Set([...revoked, ...expired.map(linkSignerOf)]);
  // As long as the community counts a link as live, bans by others don't change the keys.
  await removeFromRegistry(access, ended);
  const links = own.filter((entry) => BigInt(entryEpoch(entry)) >= severedEpoch && !ended.has(linkSignerOf(entry)));
  if (links.length === 0) return;
  if (!isConfirmed) throw new Error('another device may have revoked these links');
  const base = presentBundle(access, await newestControlState(community));
  const outcomes = await Promise.allSettled(links.map((link) => refreshLink(access, link, base)));
  const sent = outcomes.filter((outcome) => outcome.status === 'rejected' || outcome.value);
  if (sent.length > 0 && sent.every(({ status }) => status === 'rejected')) throw new Error(translate(NOT_ACCEPTED));
}

/** Resolves to whether there was anything to update. */
async function refreshLink(access: InviteAccess, link: InviteLinkEntry, base: InviteBundle): Promise<boolean> {
  const invite = parseInviteLink(link.url);
  if (!invite) return false;
  try {
    const current = await openInvite(access.pool, invite, access.community.relays);
    // Another device has newer keys or metadata, or has already updated the link.
    if (current.root_epoch > base.root_epoch) return false;
    if ((current.meta_v ?? 0) > (base.meta_v ?? 0) || isUpToDate(current, base)) return false;
  } catch (error) {
    if (error instanceof InviteError && error.code === 'revoked') return false;
  }
  const [event] = await buildInviteBundleEvents(base, [link], await nextBundleSecs(invite.linkSigner));
  if (!event) return false;
  await publishToLinkRelays(access, link.url, event, translate(NOT_ACCEPTED));
  writeBundleHead(invite.linkSigner, event);
  return true;
}

const isUpToDate = (current: InviteBundle, base: InviteBundle): boolean =>
  current.community_root === base.community_root &&
  current.meta_v === base.meta_v &&
  current.relays.join() === base.relays.join();
