import { hexToBytes } from '@noble/hashes/utils.js';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { hastenOwnLists } from '#src/accounts/lists/own/own-lists.ts';
import { buildInviteRevocationEvent } from '#src/community/protocol/invites/bundle-events.ts';
import { entryEpoch, inviteTombstoneOf } from '#src/community/protocol/invites/creator-invite-list.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { InviteLinkEntry } from '#src/community/protocol/invites/types.ts';
import type { Epoch, Hex64 } from '#src/community/protocol/types.ts';
import { nextBundleSecs, writeBundleHead } from '../join/bundle-heads.ts';
import { forgetRevokedLinks } from '../listings/forget-revoked-links.ts';
import { keepInvites, readInviteCopy } from './creator-invite-copy.ts';
import { readCreatorInviteList, updateCreatorInviteList } from './creator-invite-list.ts';
import type { InviteAccess } from './invite-access.ts';
import { updateInviteRegistry } from './invite-registry.ts';
import { publishToLinkRelays } from './publish-to-link-relays.ts';

const TEXTS = messageDescriptorMap({
  notInviteLink: { id: 'useInvites.notInviteLink', defaultMessage: 'Not a recognizable invite link.' },
  noSigningSecret: {
    id: 'useInvites.noSigningSecret',
    defaultMessage: "This device can't revoke that link. Use the device that made it.",
  },
  notAccepted: {
    id: 'useInvites.noRelayAcceptedRevocation',
    defaultMessage: 'No relay accepted the revocation.',
  },
});

/** Revokes the link, so that no one can use it any more. */
export async function revokeInviteLink(access: InviteAccess, { url }: { readonly url: string }): Promise<void> {
  const { idHex } = access.community;
  const signer = parseInviteLink(url)?.linkSigner;
  if (!signer) throw new Error(translate(TEXTS.notInviteLink));
  const isMeant = (link: InviteLinkEntry) => linkSignerOf(link) === signer && link.community_id === idHex;
  const known = await readInviteCopy(access.user.pubkey).catch(() => undefined);
  const entry = known?.list.entries.find(isMeant) ?? (await readCreatorInviteList(access)).entries.find(isMeant);
  if (!entry) throw new Error(translate(TEXTS.noSigningSecret));
  await publishRevocation(access, entry);
  const tombstones = [inviteTombstoneOf(entry)];
  await keepInvites(access, { tombstones }).catch(() => {}); // Tried again below.
  // Before the account's list is published: that may fail, and it drops expired links, which the community may still
  // count.
  await updateInviteRegistry(access, (links) => links.filter((link) => link !== signer));
  await updateCreatorInviteList(access, { tombstones });
}

export interface RevokedLinks {
  readonly revoked: number;
  /** Number of links removed from the community's list. Includes those whose secret the account has lost. */
  readonly delisted: number;
  /** Call the function again to retry these. */
  readonly failed: number;
}

export interface RevokeOptions {
  /** Set this if the community no longer accepts entries by the account. */
  readonly skipRegistry?: boolean;
  /** Only revoke links created under an older root. */
  readonly beforeEpoch?: Epoch;
}

/** Revokes the account's links to this community. */
export async function revokeOwnInviteLinks(
  access: InviteAccess,
  { beforeEpoch, skipRegistry = false }: RevokeOptions = {},
): Promise<RevokedLinks> {
  const entries = (await ownInviteLinks(access)).filter(
    (link) => beforeEpoch === undefined || BigInt(entryEpoch(link)) < beforeEpoch,
  );
  const outcomes = await Promise.allSettled(entries.map((entry) => publishRevocation(access, entry)));
  const revoked = entries.filter((_, index) => outcomes[index]?.status === 'fulfilled');
  const failed = entries.length - revoked.length;
  let delisted = 0;
  try {
    if (revoked.length > 0) await updateCreatorInviteList(access, { tombstones: revoked.map(inviteTombstoneOf) });
  } finally {
    const signers = new Set(revoked.map(linkSignerOf));
    if (!skipRegistry) {
      const change = (links: readonly Hex64[]) => links.filter((link) => !signers.has(link));
      delisted = await updateInviteRegistry(access, change, { endsUnlisted: true });
    }
  }
  return { revoked: revoked.length, delisted, failed };
}

/** The account's links to this community. */
export async function ownInviteLinks(access: InviteAccess): Promise<readonly InviteLinkEntry[]> {
  hastenOwnLists(access.pool, access.user.pubkey);
  const { entries } = await readCreatorInviteList(access);
  return entries.filter(({ community_id }) => community_id === access.community.idHex);
}

export const linkSignerOf = ({ url }: Pick<InviteLinkEntry, 'url'>): Hex64 | undefined =>
  parseInviteLink(url)?.linkSigner;

async function publishRevocation(access: InviteAccess, entry: InviteLinkEntry): Promise<void> {
  const secret = hexToBytes(entry.signer_sk);
  const linkSigner = linkSignerOf(entry) ?? '';
  const marker = await buildInviteRevocationEvent(secret, await nextBundleSecs(linkSigner));
  await publishToLinkRelays(access, entry.url, marker, translate(TEXTS.notAccepted));
  writeBundleHead(linkSigner, marker);
  await forgetRevokedLinks(access.queryClient, [linkSigner]);
}
