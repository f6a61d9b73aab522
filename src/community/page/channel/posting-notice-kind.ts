import { maySendInChannel } from '#src/community/protocol/roster/may-send-in-channel.ts';
import type { CommunityPage } from '#src/community/view/community-page.ts';

/** Why a member can't write here. */
export type PostingNoticeKind = 'dissolved' | 'excluded' | 'stranded' | 'timed-out' | 'cannot-send' | 'key-pending';

type Standing = Pick<
  CommunityPage,
  'can' | 'channel' | 'control' | 'isDissolved' | 'isExcluded' | 'isStranded' | 'me' | 'timedOutUntil'
>;

/** `undefined` for members who can write, and for visitors, whom the composer itself asks to sign in. */
export function postingNoticeKind(standing: Standing): PostingNoticeKind | undefined {
  const { can, channel, control, me, timedOutUntil } = standing;
  if (standing.isDissolved) return 'dissolved';
  if (standing.isExcluded) return 'excluded';
  if (standing.isStranded) return 'stranded';
  if (!me || !channel) return undefined;
  if (timedOutUntil !== undefined) return 'timed-out';
  if (can.post) return undefined;
  return maySendInChannel(control, channel.idHex, me) ? 'key-pending' : 'cannot-send';
}
