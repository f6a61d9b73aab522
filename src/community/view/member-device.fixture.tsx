// For tests: a device with an open channel, and all services of a signed-in account.
import { QueryClient } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { ReadStateContext, type ReadStateMap } from '#src/accounts/read-marks/read-state-context.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { startSync } from '#src/core/sync/sync-scheduler.ts';
import { WireSync } from '#src/core/wire/wire-sync.tsx';
import type { Community } from '#src/community/protocol/types.ts';
import type { FixtureMember } from '#src/community/sync/channel.fixture.ts';
import { ControlPlaneSweep } from '#src/community/sync/control/control-plane-sweep.tsx';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { startChannelSync } from '#src/community/sync/history/channel-sync-topics.ts';
import { HistoryWalk } from '#src/community/sync/history/history-walk.tsx';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { useSendChannelMessage } from '#src/community/sync/send/use-send-channel-message.ts';
import { startCommunityStores } from '#src/community/sync/store/start-community-stores.ts';
import { CommunityWireSync } from '#src/community/sync/wire/community-wire-sync.tsx';
import { type CommunityFeed, useCommunityFeed } from './feed/use-community-feed.ts';
import { type ChannelTransport, useTavrineTransport } from './transport/use-tavrine-transport.ts';
import { type CommunityMentions, useTavrineMentions } from './read-marks/use-tavrine-mentions.ts';
import { type CommunityUnread, useTavrineUnread } from './read-marks/use-tavrine-unread.ts';

/** What the screen currently shows. */
interface MemberScreen {
  readonly channel: ChannelTransport;
  readonly feed: CommunityFeed;
  readonly unread: CommunityUnread;
  readonly mentions: CommunityMentions;
  readonly send: (content: string, tags?: string[][]) => Promise<unknown>;
  readonly isReady: boolean;
}

export interface MemberDevice {
  readonly screen: MemberScreen;
  readonly close: Release;
}

export interface DeviceSetup {
  readonly member: FixtureMember;
  readonly community: Community;
  readonly messageId?: string;
  /** The open thread. */
  readonly threadRoot?: string;
  /** Read marks, including those from earlier visits. */
  readonly marks?: Record<string, number>;
  /** Additional content of the page. */
  readonly children?: ReactNode;
}

export function openDevice(setup: DeviceSetup): MemberDevice {
  const { children, community, marks = {}, member, messageId, threadRoot } = setup;
  signIn(member);
  const queryClient = new QueryClient();
  const current = joinMaterialFromCommunity(community, { relays: community.relays });
  const entry = { community_id: community.idHex, current, added_at: 1 };
  queryClient.setQueryData(communityListKey(member.pubkey), { list: { entries: [entry], tombstones: [] } });
  startCommunityStores();
  startChannelSync();
  const stopSync = startSync();
  let screen: MemberScreen | undefined;

  function Channel() {
    const channels = useCommunityChannels(community);
    const [first] = channels;
    const channel = useTavrineTransport(community, first, true, false, first?.idHex, {
      messageId: messageId as EventId | undefined,
      threadRoot: threadRoot as EventId | undefined,
    });
    const send = useSendChannelMessage(community, first);
    screen = {
      channel,
      feed: useCommunityFeed(community, channels),
      unread: useTavrineUnread(community, channels),
      mentions: useTavrineMentions(community, channels),
      send: (content, extraTags) => send({ content, extraTags, bypassRateLimit: true }),
      isReady: first !== undefined && !channel.transport.isLoading,
    };
    return null;
  }
  function Screen() {
    const [readState, setReadState] = useState<ReadStateMap>({ ...marks });
    const markRead = (key: string, secs: number) => {
      marks[key] = secs;
      setReadState({ ...marks });
    };
    const getLastRead = (key: string) => readState[key] ?? 0;
    return (
      <CurrentUserContext value={useCurrentUser()}>
        <ReadStateContext value={{ readState, getLastRead, markRead, hydrate: () => {} }}>
          <WireSync />
          <CommunityWireSync />
          <ControlPlaneSweep />
          <HistoryWalk />
          <Channel />
          {children}
        </ReadStateContext>
      </CurrentUserContext>
    );
  }
  const close = showScreen(<Screen />, queryClient);
  markBootSettled();
  return {
    get screen() {
      if (!screen) throw new Error('The screen is not drawn yet');
      return screen;
    },
    close() {
      close();
      stopSync();
    },
  };
}
