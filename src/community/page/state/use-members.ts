import { useMemo, useState } from 'react';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { currentMembers } from '#src/community/protocol/guestbook/latest-guestbook-states.ts';
import type { GuestbookStates } from '#src/community/protocol/guestbook/types.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { withStaff } from '#src/community/admin/presence/with-staff.ts';
import type { GuestbookQuery } from '#src/community/admin/guestbook/use-guestbook.ts';
import { StableList, StableResults } from '#src/core/stable-results.ts';
import { useCountedRumors } from '#src/community/view/read-marks/use-counted-rumors.ts';

interface Post {
  readonly author: Pubkey;
  readonly ms: number;
}

type Activity = readonly [author: Pubkey, ms: number];

const NO_ENTRIES: GuestbookStates = new Map();

/** The members shown on the page, according to the guestbook, their messages and their roles. */
export function useMembers(
  community: Community | undefined,
  control: ControlState | undefined,
  channels: readonly CommunityChannel[],
  { coalesced = NO_ENTRIES, refound }: Pick<GuestbookQuery, 'coalesced' | 'refound'>,
  me: Pubkey | undefined,
): readonly Pubkey[] {
  const activityMs = useLatestActivity(community, channels);
  const [activities] = useState(() => new StableResults((_, posted: readonly Activity[]) => new Map(posted)));
  const [lists] = useState(() => new StableList<Pubkey>());
  // The list can be long. A message changes it only if its author hasn't joined.
  const othersMs = activities.get(
    '',
    [...activityMs].filter(([pubkey]) => coalesced.get(pubkey)?.state !== 'join'),
  );
  const owner = community?.owner;
  return useMemo(() => {
    const members = currentMembers(coalesced, othersMs, control?.banned ?? new Set(), control?.bannedAt, refound);
    return lists.get([...withStaff(members, control, owner, me)]);
  }, [coalesced, control, lists, me, othersMs, owner, refound]);
}

/** The time of each person's last message, in milliseconds. */
export function useLatestActivity(
  community: Community | undefined,
  channels: readonly CommunityChannel[],
): ReadonlyMap<Pubkey, number> {
  return latestActivityByAuthor(useCountedRumors(community, channels));
}

function latestActivityByAuthor(byChannel: ReadonlyMap<ChannelId, readonly Post[]>): Map<Pubkey, number> {
  const latest = new Map<Pubkey, number>();
  for (const posts of byChannel.values()) {
    for (const { author, ms } of posts) latest.set(author, Math.max(ms, latest.get(author) ?? 0));
  }
  return latest;
}
