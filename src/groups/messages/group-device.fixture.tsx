// For tests: a device with an open group or workspace channel.
import { type ReactNode, useLayoutEffect } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { useCurrentUser, useRelayAccount } from '#src/accounts/login/current-user.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import type { Member } from '../../../test/network/seed-members.ts';
import { useGroupModeration } from '../data/use-group-moderation.ts';
import { useRelayGroups } from '../data/use-relay-groups.ts';
import { usePinnedMessages } from '../page/use-pinned-messages.ts';
import { useVelkTransport } from '../workspace/use-velk-transport.ts';
import { useDeleteOwnGroupMessage, useEditGroupMessage, useEditVelkMessage } from './edit-messages.ts';
import { useAnsweredMessages } from './use-answered-messages.ts';
import { useGroupMessages } from './use-group-messages.ts';
import { useGroupPins } from './use-group-pins.ts';
import { useGroupReactions } from './use-group-reactions.ts';
import { useGroupReplyCounts, useSendGroupThreadReply } from './use-group-replies.ts';
import { useRetryInGroup, useSendToGroup } from './use-send-to-group.ts';
import { useScopeZaps } from './use-scope-zaps.ts';
import { useVelkMessages } from './use-velk-messages.ts';
import { useVelkHeartbeat, useVelkPresence } from './use-velk-presence.ts';
import { useVelkTyping } from './use-velk-typing.ts';

/**
 * Calls the hooks of a group page together, so that a test can read and do everything through one
 * object. Reactions and reply counts are requested for the ids in the timeline, which are
 * collected anew on each render.
 */
function useOpenGroup(relayUrl: RelayUrl, groupId: string) {
  const room = useGroupMessages(relayUrl, groupId);
  const ids = room.data.map(({ id }) => id);
  const send = useSendToGroup(relayUrl, groupId, room);
  const pins = useGroupPins(relayUrl, groupId);
  // `messageOf` may find no message for a pin. `pinned` then has undefined in that place, so it
  // stays as long as `pinnedRefs`.
  const { messageOf } = usePinnedMessages(relayUrl, groupId, pins.pinnedRefs);
  // The order matters: a later spread replaces fields of the same name, and the functions at the
  // end replace them all.
  return {
    ...useGroupReactions(relayUrl, groupId, ids),
    ...useGroupReplyCounts(relayUrl, groupId, ids),
    ...pins,
    pinned: pins.pinnedRefs.map((ref) => messageOf(ref)?.content),
    ...useGroupModeration(relayUrl, groupId),
    ...room,
    answered: useAnsweredMessages(relayUrl, groupId, room.data, (id) => ids.includes(id)),
    // Tests pass only a text. The reply hook gets the unwrapped `send`, because it passes a whole
    // event.
    send: (content: string) => send({ kind: 9, content }),
    reply: useSendGroupThreadReply(relayUrl, groupId, send),
    retry: useRetryInGroup(relayUrl, room),
    edit: useEditGroupMessage(relayUrl, groupId),
    deleteOwn: useDeleteOwnGroupMessage(relayUrl, groupId),
  };
}

function useOpenChannel(relayUrl: RelayUrl, channelId: string, isForum: boolean) {
  const room = useVelkMessages(relayUrl, channelId, { forum: isForum });
  const send = useSendToGroup(relayUrl, channelId, room);
  // This hook and the next are called for their effects, as their results are not used.
  useVelkHeartbeat(relayUrl);
  // Stands for a member who can write but not moderate, with no thread open and no search results.
  useVelkTransport({
    relayUrl,
    channelId,
    room,
    isForum,
    canWrite: true,
    canModerate: false,
    thread: { rootId: undefined, root: undefined, isLoading: false },
    found: [],
  });
  return {
    ...room,
    ...useVelkTyping(relayUrl, channelId),
    presence: useVelkPresence(relayUrl),
    send: (content: string, tags: string[][] = []) => send({ kind: 9, content, tags }),
    edit: useEditVelkMessage(relayUrl, channelId),
    deleteOwn: useDeleteOwnGroupMessage(relayUrl, channelId),
  };
}

interface Device<Screen> {
  /**
   * Read it again after each change. A copy in a variable stays at the render in which it was
   * taken.
   */
  readonly screen: Screen;
  readonly close: Release;
}

export type GroupDevice = Device<ReturnType<typeof useOpenGroup>>;
export type ChannelDevice = Device<ReturnType<typeof useOpenChannel>>;

/**
 * `useOpenGroup` runs inside the component that `openDevice` draws, so the hooks are called on
 * each render. The account has no relays of its own here.
 */
export const openGroup = (person: Member, relayUrl: RelayUrl, groupId: string): GroupDevice =>
  openDevice(person, () => useOpenGroup(relayUrl, groupId));

/** The zaps of a message, as known to one of the account's relays. */
export const openZaps = (person: Member, relayUrl: RelayUrl, message: TimelineMessage) =>
  openDevice(person, () => useScopeZaps('zaps', [message]).zapsFor(message.id)?.tally ?? {}, [relayUrl]);

export const openChannel = (
  person: Member,
  relayUrl: RelayUrl,
  channelId: string,
  { isForum = false }: { readonly isForum?: boolean } = {},
): ChannelDevice => openDevice(person, () => useOpenChannel(relayUrl, channelId, isForum));

/** Opens the list of a server's groups. */
export const openServer = (person: Member, relayUrl: RelayUrl) => openDevice(person, () => useRelayGroups(relayUrl));

/**
 * Signs in, draws a page without content, and keeps what `useScreen` returned last.
 */
function openDevice<Screen>(
  { pubkey, secretKey }: Member,
  useScreen: () => Screen,
  relays: readonly RelayUrl[] = [],
): Device<Screen> {
  // Comes before drawing, because `SignedIn` reads the account while it renders.
  signIn({ pubkey, sk: secretKey });
  let screen: Screen | undefined;
  function Page() {
    const drawn = useScreen();
    // Without a dependency list, this runs after each commit. So `screen` comes from a render that
    // took effect, not from one that React discarded.
    useLayoutEffect(() => {
      screen = drawn;
    });
    return null;
  }
  const close = showScreen(
    <SignedIn relays={relays}>
      <Page />
    </SignedIn>,
  );
  return {
    // A getter, so that a test which polls `device.screen` sees new renders.
    get screen() {
      // Any falsy result counts as not drawn, which is why `openZaps` falls back to an empty
      // object.
      if (!screen) throw new Error('The screen is not drawn yet');
      return screen;
    },
    close,
  };
}

interface SignedInProps {
  /** The account's relays, for everything that isn't on a group server. */
  readonly relays: readonly RelayUrl[];
  readonly children: ReactNode;
}

function SignedIn({ children, relays }: SignedInProps) {
  // Both read sets get the same relays. The sets for writing and search stay empty.
  const relaySets = { poolReadRelays: relays, preferredReadRelays: relays, poolWriteRelays: [], poolSearchRelays: [] };
  return (
    <CurrentUserContext value={useCurrentUser()}>
      <NostrProvider relaySets={relaySets} account={useRelayAccount()}>
        {children}
      </NostrProvider>
    </CurrentUserContext>
  );
}
