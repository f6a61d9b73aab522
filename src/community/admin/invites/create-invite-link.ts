/*
 * Creates an invite link to a community: an event with the bundle goes to the community's relays,
 * and the URL carries the token and public key that belong to it. The order matters. Everything
 * that can refuse runs first, then the secrets are stored on the device, and only then is the
 * event published. Syncing the account's list and the community's registry follows without being
 * awaited, so a failure there doesn't take back a working link.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { shareWebOrigin } from '#src/core/config/web-origin.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { publishToEachRelay } from '#src/core/publish/deliver-event.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { buildInviteBundleEvent } from '#src/community/protocol/invites/bundle-events.ts';
import { inviteTombstoneOf } from '#src/community/protocol/invites/creator-invite-list.ts';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { newInviteToken, newLinkKeyPair } from '#src/community/protocol/invites/invite-secrets.ts';
import type { InviteLinkEntry } from '#src/community/protocol/invites/types.ts';
import { newestControlState } from '../community-access.ts';
import { writeBundleHead } from '../join/bundle-heads.ts';
import { keepInvites } from './creator-invite-copy.ts';
import { updateCreatorInviteList } from './creator-invite-list.ts';
import type { InviteAccess } from './invite-access.ts';
import { updateInviteRegistry } from './invite-registry.ts';
import { presentBundle } from './present-bundle.ts';
import { requireRoomForLink } from './room-for-links.ts';

/**
 * The two hints about insecure relays need the values `relays` and `count`; the other texts take
 * none.
 */
const TEXTS = messageDescriptorMap({
  signerCantMint: {
    id: 'useInvites.signerCantMint',
    defaultMessage: "Your way of signing in can't create invite links, since it can't encrypt.",
  },
  noneReachable: { id: 'useInvites.insecure.fatalTitle', defaultMessage: "This invite won't work on mobile" },
  noneReachableHint: {
    id: 'useInvites.insecure.fatalDescription',
    defaultMessage:
      "{relays} {count, plural, one {is} other {are}} not wss:// — mobile and desktop apps can't connect to insecure relays, so members joining from them won't be able to participate at all.",
  },
  someUnreachable: {
    id: 'useInvites.insecure.partialTitle',
    defaultMessage: "Some relays won't work on mobile",
  },
  someUnreachableHint: {
    id: 'useInvites.insecure.partialDescription',
    defaultMessage:
      "{relays} {count, plural, one {is} other {are}} not wss:// — mobile and desktop apps can't connect to insecure relays.",
  },
  notAccepted: {
    id: 'useInvites.noRelayAcceptedBundle',
    defaultMessage: "Couldn't reach the community's relays to create the link. Try again.",
  },
  notSynced: { id: 'useInvites.notSynced.title', defaultMessage: 'Invite link created, but not synced' },
  notSyncedHint: {
    id: 'useInvites.notSynced.description',
    defaultMessage:
      "Its revocation secret didn't reach your relays, so your other devices won't be able to revoke this link.",
  },
});

export interface NewLinkInput {
  /** If omitted, the link never expires. */
  readonly expiresAtMs?: number;
  /** Shows members which link a newcomer used. */
  readonly label?: string;
}

/** Resolves to the link as soon as it works. The account's other devices and the community are informed afterwards. */
export async function createInviteLink(
  access: InviteAccess,
  { expiresAtMs, label }: NewLinkInput = {},
): Promise<string> {
  const { community, pool, user } = access;
  // Checked before anything is created, because updateCreatorInviteList needs encryption too, and
  // would only refuse once the link already works.
  if (!user.signer.nip44) throw new Error(translate(TEXTS.signerCantMint));
  warnOfInsecureRelays(community.relays);
  const token = newInviteToken();
  const signer = newLinkKeyPair();
  const bundle = presentBundle(access, await newestControlState(community), { expiresAtMs, label });
  // Only builds and signs the event. Nothing reaches a relay until publishToEachRelay.
  const event = await buildInviteBundleEvent(bundle, token, signer.sk, nowSeconds());
  // Contains both secrets in hex, so it belongs only in the device's copy and the encrypted list.
  // Expiry is rounded down to seconds: 1,999 ms becomes 1. An empty label is left out, like a
  // missing one.
  const entry: InviteLinkEntry = {
    token: bytesToHex(token),
    signer_sk: bytesToHex(signer.sk),
    community_id: community.idHex,
    url: buildInviteLink(shareWebOrigin(), signer.pk, token, community.relays),
    ...(label && { label }),
    created_at: nowSeconds(),
    ...(expiresAtMs && { expires_at: Math.floor(expiresAtMs / 1000) }),
    epoch: bundle.root_epoch,
  };

  // Has to precede storing: if it rejects, neither the device nor a relay has a trace of the link.
  await requireRoomForLink(access, entry);
  // Stored before the link works: without this secret, it could never be revoked.
  await keepInvites(access, { entries: [entry] });
  try {
    await publishToEachRelay(pool, community.relays, event, translate(TEXTS.notAccepted));
  } catch (error) {
    // keepInvites can only merge, not remove, so a tombstone withdraws the entry. If storing that
    // fails too, the caller still gets the publishing error, which is the one that matters to the
    // user.
    await keepInvites(access, { tombstones: [inviteTombstoneOf(entry)] }).catch(() => {});
    throw error;
  }
  writeBundleHead(signer.pk, event);
  // The change is empty because keepInvites has already stored the entry; the call just publishes
  // the list. After a failure, the copy stays marked as unpublished, and a later read of the list
  // tries again.
  updateCreatorInviteList(access, {}).catch(() =>
    toast({
      title: translate(TEXTS.notSynced),
      description: translate(TEXTS.notSyncedHint),
      variant: 'destructive',
    }),
  );
  // The registry gets only the public key, never the token or the secret key.
  void updateInviteRegistry(access, (links) => [...links, signer.pk]);
  return entry.url;
}

/** Secure pages and the apps can't connect to such relays. The link is created anyway. */
function warnOfInsecureRelays(relays: readonly string[]): void {
  const insecure = relays.filter((url) => !/^wss:\/\//i.test(url));
  if (insecure.length === 0) return;
  // One insecure relay out of three gives the milder warning, two out of two the fatal one. An
  // empty relay list has already returned above, so it can't count as fatal.
  const isFatal = insecure.length === relays.length;
  const values = { relays: insecure.join(', '), count: insecure.length };
  toast({
    title: translate(isFatal ? TEXTS.noneReachable : TEXTS.someUnreachable),
    description: translate(isFatal ? TEXTS.noneReachableHint : TEXTS.someUnreachableHint, values),
    ...(isFatal && { variant: 'destructive' as const }),
  });
}
