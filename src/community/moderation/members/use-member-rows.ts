import { useContext, useMemo, useState } from 'react';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { metadataOf, useManyProfiles } from '#src/chat/composer/complete/use-many-profiles.ts';
import type { KnownProfiles } from '#src/chat/timeline/panels/members/use-known-profiles.ts';
import { useGuestbookMembers } from '#src/community/admin/guestbook/guestbook-members.ts';
import { useFormerGuestbooks } from '#src/community/admin/guestbook/use-former-guestbooks.ts';
import type { CommunityChannel, Epoch } from '#src/community/protocol/types.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { StableList } from '#src/core/stable-results.ts';
import { useCountedRumors } from '#src/community/view/read-marks/use-counted-rumors.ts';
import type { SuspiciousActor } from '../watchdog/suspicious-actors.ts';
import { suspiciousMembers, useControlPlaneWatchdog } from '../watchdog/use-control-plane-watchdog.ts';
import { buildMemberRows, type LastWords, type MemberRow } from './member-rows.ts';

const CHAT_KINDS: ReadonlySet<number> = new Set([9, 1111]);

/** All members whom the account doesn't block, and the suspicions against some of them. */
export function useMemberRows(): {
  readonly rows: readonly MemberRow[];
  readonly suspicions: ReadonlyMap<Pubkey, SuspiciousActor>;
} {
  const { channels, community, control, me, owner } = useCommunityPage();
  const { mutedPubkeys } = useContext(MuteListContext);
  const byChannel = useCountedRumors(community, channels);
  // Memoised explicitly: the compiler recomputes values that are created next to a hook call, and with them thousands
  // of rows.
  const activity = useMemo(() => activityOf(byChannel, channels), [byChannel, channels]);
  // The page treats everyone with a role as a member, although they may have left or been excluded by a key change.
  const {
    coalesced = new Map(),
    history = new Map(),
    members,
    refound,
  } = useGuestbookMembers(community, activity.seenMs);
  useFormerGuestbooks(community, true);
  const { actors } = useControlPlaneWatchdog(community, control);
  const suspicions = suspiciousMembers(actors);
  const rows = buildMemberRows({
    members,
    coalesced,
    history,
    banned: control?.banned ?? new Set(),
    ...activity,
    roster: control?.roster,
    currentEpoch: community?.rootEpoch ?? (0n as Epoch),
    keysChangedMs: refound?.cut,
    owner,
    me,
    suspicious: new Set(suspicions.keys()),
  }).filter(({ pubkey }) => !mutedPubkeys.has(pubkey));
  return { rows, suspicions };
}

function activityOf(
  byChannel: ReadonlyMap<ChannelId, readonly ChannelRumor[]>,
  channels: readonly CommunityChannel[],
): { readonly lastWordsOf: Map<Pubkey, LastWords>; readonly seenMs: Map<Pubkey, number> } {
  const lastWordsOf = new Map<Pubkey, LastWords>();
  const seenMs = new Map<Pubkey, number>();
  for (const { idHex, isPrivate } of channels) {
    for (const { author, epoch, kind, ms } of byChannel.get(idHex) ?? []) {
      if (!CHAT_KINDS.has(kind)) continue;
      seenMs.set(author, Math.max(ms, seenMs.get(author) ?? 0));
      // Epochs of private channels count the changes of their own key, so they aren't comparable.
      const known = lastWordsOf.get(author);
      const isLater = !known || epoch > known.epoch || (epoch === known.epoch && ms > known.ms);
      if (!isPrivate && isLater) lastWordsOf.set(author, { epoch, ms });
    }
  }
  return { lastWordsOf, seenMs };
}

/** The profiles of these people, as they arrive. */
export function useMemberProfilesOf(people: readonly Pubkey[]): KnownProfiles {
  // Each message creates a new array, usually with the same people.
  const [lists] = useState(() => new StableList<Pubkey>());
  const profiles = useManyProfiles(lists.get(people));
  return useMemo(() => metadataOf(profiles), [profiles]);
}
