import { nowSeconds } from '#src/core/clock.ts';
import { isConfiguredCommunity } from '#src/core/config/build-config.ts';
import { CONFIGURED_RELAYS } from '#src/core/config/relays.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { publishToAllRelays } from '#src/core/publish/publish-to-all-relays.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import {
  buildDirectInviteRumor,
  sealDirectInvite,
  wrapDirectInvite,
} from '#src/community/protocol/invites/direct-invite.ts';
import type { RoleOverlay } from '#src/community/protocol/rules/channel-access.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { newestControlState } from '../community-access.ts';
import { channelsVisibleTo } from '../roles/access/channels-visible-to.ts';
import { fetchInboxRelays } from './inbox-relays.ts';
import type { InviteAccess } from './invite-access.ts';
import { presentBundle } from './present-bundle.ts';

const TEXTS = messageDescriptorMap({
  signerCantSend: {
    id: 'useInvites.signerCantSendDirect',
    defaultMessage: "Your way of signing in can't send invites, since it can't encrypt.",
  },
  banned: {
    id: 'useInvites.recipientBanned',
    defaultMessage: 'This person is banned here. Lift the ban before you invite them.',
  },
  networkUnreachable: {
    id: 'useInvites.networkUnreachable',
    defaultMessage: "Couldn't reach the network to send the invite. Please try again.",
  },
  notAccepted: { id: 'useInvites.noRelayAcceptedInvite', defaultMessage: 'No relay accepted the invite.' },
});

export interface DirectInviteInput {
  readonly recipientPubkey: Pubkey;
  readonly expiresAtMs?: number;
  /** Limits which keys of private channels are sent. */
  readonly onlyChannelIdHexes?: ReadonlySet<Hex64>;
  /** Roles that the recipient is about to gain or lose. */
  readonly entitlementOverlay?: RoleOverlay;
  readonly label?: string;
}

/** Sends an invite to one person, with the keys of the private channels that their roles give access to. */
export async function sendDirectInvite(access: InviteAccess, input: DirectInviteInput): Promise<void> {
  const { community, pool, user } = access;
  const { entitlementOverlay: overlay, expiresAtMs, label, onlyChannelIdHexes: only, recipientPubkey: member } = input;
  if (!user.signer.nip44) throw new Error(translate(TEXTS.signerCantSend));
  const state = await newestControlState(community);
  const { banned, ownerHex: owner, roster } = state;
  if (banned.has(member)) throw new Error(translate(TEXTS.banned));
  const recipient = { kind: 'member', roster, owner, member, ...(overlay && { overlay }) } as const;
  const channels = channelsVisibleTo(community.privateChannels, recipient, { ...(only && { only }) });
  const bundle = presentBundle(access, state, { channels, expiresAtMs, label });
  const seal = await sealDirectInvite(buildDirectInviteRumor(bundle, user.pubkey, nowSeconds()), member, user.signer);
  const wrap = await wrapDirectInvite(seal, member, { expiresAtMs });
  const relays = await fetchInboxRelays(pool, member).catch((cause: unknown) => {
    throw new Error(translate(TEXTS.networkUnreachable), { cause });
  });
  // Someone who was away while the community moved may only have lists with its former relays. The app looks for invites
  // on the site's relays as well.
  const ofSite = isConfiguredCommunity(community.idHex) ? CONFIGURED_RELAYS : [];
  await publishToAllRelays(pool, [...new Set([...relays, ...ofSite])], wrap, translate(TEXTS.notAccepted));
}
