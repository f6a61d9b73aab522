import type { QueryClient } from '@tanstack/react-query';
import { deviceMs } from '#src/core/clock.ts';
import { publishToAnyRelay } from '#src/core/relay/publish-to-any-relay.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { markCommunityDissolved, sendDissolveMarker } from '#src/community/sync/control/dissolve-community.ts';
import { keepDissolveMarker } from '#src/community/sync/duties/keep-dissolved.ts';
import type { CommunityAccess } from './community-access.ts';

const TEXTS = messageDescriptorMap({
  onlyOwner: {
    id: 'useCommunityActions.onlyOwnerDissolves',
    defaultMessage: 'Only the owner can dissolve the community.',
  },
  notAccepted: {
    id: 'useCommunityActions.noRelayAcceptedDissolution',
    defaultMessage: 'No relay accepted the dissolution.',
  },
});

export interface DissolveOptions {
  /**
   * Cleanup for when the community can't be changed any more, such as revoking invite links. Errors are ignored. Also
   * removes the community from the account's list, which is all that happens by default.
   */
  readonly retire?: () => Promise<unknown>;
}

/** Ends the community for everyone. Can't be undone. */
export async function dissolveCommunity(
  { changeList, community, pool, queryClient, user }: CommunityAccess & { readonly queryClient: QueryClient },
  { retire = () => changeList({ type: 'remove', communityId: community.idHex }) }: DissolveOptions = {},
): Promise<void> {
  const { idHex, owner, relays } = community;
  if (user.pubkey !== owner) throw new Error(translate(TEXTS.onlyOwner));
  const marker = await sendDissolveMarker(idHex, owner, user.signer);
  await publishToAnyRelay(pool, relays, marker, translate(TEXTS.notAccepted));
  keepDissolveMarker(community, marker);
  await markCommunityDissolved(queryClient, idHex, deviceMs());
  // The community has ended for everyone. If it stays in the list, the user can remove it there.
  await retire().catch(() => {});
}
