import { useContext, useEffect, useState } from 'react';
import { useCachedGroups } from '#src/accounts/lists/groups/group-list-copy.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { setDesktopBadge } from '#src/core/desktop/desktop-window.ts';
import { COMMUNITY_ROOM_PREFIX, tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { useCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import { useTavrineUnread } from '#src/community/view/read-marks/use-tavrine-unread.ts';
import type { JoinedServer } from '#src/groups/following/joined-servers.ts';
import { useGroupUnread } from '#src/groups/following/use-group-unread.ts';
import { useJoinedServers } from '#src/groups/following/use-joined-servers.ts';
import { groupsOnRelay } from '#src/groups/model/relay-group.ts';

/** The badge on the desktop app's icon: the number of rooms with something new. */
export function DesktopUnreadBadge() {
  const [badge] = useState(() => new BadgeTotal());
  const entries = useCommunityEntries();
  const isShown = isDesktopShell();
  // Without communities no counter reports, but the icon may still show the previous account's number.
  useEffect(() => (isShown ? badge.updateSoon() : undefined), [badge, isShown]);
  if (!isShown) return null;
  return (
    <>
      {entries.map(({ community_id: id }) => (
        <CommunityCounter key={id} id={id as CommunityId} badge={badge} />
      ))}
      <ServerCounters badge={badge} />
    </>
  );
}

/** A muted channel counts only if it mentions the user. */
function CommunityCounter({ badge, id }: { readonly badge: BadgeTotal; readonly id: CommunityId }) {
  const community = useCommunity(id);
  const { byChannel } = useTavrineUnread(community, useCommunityChannels(community, false));
  const { isTavrineChannelMuted } = useMutes();
  const count = [...byChannel].filter(
    ([channelId, { mention }]) => mention || !isTavrineChannelMuted(COMMUNITY_ROOM_PREFIX, id, channelId),
  ).length;
  useEffect(() => badge.report(tavrineChannelReadKey(id), count), [badge, id, count]);
  return null;
}

const ServerCounters = ({ badge }: { readonly badge: BadgeTotal }) =>
  useJoinedServers().map((server) => <ServerCounter key={server.relay} server={server} badge={badge} />);

/** Counts the groups that the account has joined on a relay, or all channels of a workspace. */
function ServerCounter({ badge, server }: { readonly badge: BadgeTotal; readonly server: JoinedServer }) {
  const { groups, isVelk, relay } = server;
  const listed = useCachedGroups(useContext(CurrentUserContext).user?.pubkey);
  const joined = isVelk ? groups : groupsOnRelay(listed, relay);
  const { byGroup } = useGroupUnread(
    relay,
    joined.map(({ id }) => id),
  );
  const { isChannelMuted } = useMutes();
  const count = [...byGroup].filter(([id, { mention }]) => mention || !isChannelMuted(relay, id)).length;
  useEffect(() => badge.report(relay, count), [badge, relay, count]);
  return null;
}

/** Adds up the counters and updates the app's icon when the sum changes. */
class BadgeTotal {
  readonly #counts = new Map<string, number>();
  #shown: number | undefined;

  report(key: string, count: number): Release {
    this.#counts.set(key, count);
    this.updateSoon();
    return () => {
      this.#counts.delete(key);
      this.updateSoon();
    };
  }

  /** Deferred, because a counter that changes removes its number and then adds the new one. */
  updateSoon(): void {
    queueMicrotask(() => {
      const total = [...this.#counts.values()].reduce((sum, count) => sum + count, 0);
      if (total !== this.#shown) setDesktopBadge(total);
      this.#shown = total;
    });
  }
}
