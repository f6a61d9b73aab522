import { waitingGuest, type IsRelayHeld } from '#src/core/relay/waiting-guest.ts';
import type { InviteBundle, ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import { type JoinAccess, type JoinResult, requireUsableRelays } from './join-from-invite.ts';
import { openInvite } from './open-invite.ts';
import { checkNotBlocked, checkNotDissolved } from './pre-join-checks.ts';

/** What the user sees before joining. */
export interface InvitePreview extends JoinResult {
  readonly channelCount: number;
  readonly relays: readonly string[];
  readonly bundle: InviteBundle;
}

export interface PreviewOptions {
  /**
   * Whether the user has agreed to open the link. Until then, the account isn't revealed to its relays, which anyone
   * could have chosen, and relays in private networks aren't contacted.
   */
  readonly isTrusted: boolean;
  readonly isRelayHeld?: IsRelayHeld;
}

export async function previewInvite(
  { fallbackRelays, pool }: Pick<JoinAccess, 'fallbackRelays' | 'pool'>,
  invite: ParsedInviteLink,
  { isTrusted, isRelayHeld }: PreviewOptions,
): Promise<InvitePreview> {
  const relaysOfLink = isTrusted ? pool : waitingGuest(pool, isRelayHeld);
  const bundle = await openInvite(relaysOfLink, invite, fallbackRelays);
  await checkNotBlocked(pool, bundle.community_id);
  requireUsableRelays(bundle);
  await checkNotDissolved(relaysOfLink, bundle, { isGuest: !isTrusted });
  const { channels, community_id: communityId, name, relays } = bundle;
  return { communityId, name, channelCount: channels.length, relays, bundle };
}
