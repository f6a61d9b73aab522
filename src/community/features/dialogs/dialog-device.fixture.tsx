// For tests: a member's device that shows the newest dialog, or none.
import { useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { ReadMarkerContext } from '#src/accounts/read-marks/read-state-context.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { startSync } from '#src/core/sync/sync-scheduler.ts';
import { WireSync } from '#src/core/wire/wire-sync.tsx';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import type { Community } from '#src/community/protocol/types.ts';
import type { FixtureMember } from '#src/community/sync/channel.fixture.ts';
import { ControlPlaneSweep } from '#src/community/sync/control/control-plane-sweep.tsx';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { startChannelSync } from '#src/community/sync/history/channel-sync-topics.ts';
import { startCommunityStores } from '#src/community/sync/store/start-community-stores.ts';
import { CommunityWireSync } from '#src/community/sync/wire/community-wire-sync.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { useTavrineTransport } from '#src/community/view/transport/use-tavrine-transport.ts';
import { DialogView } from './dialog-view.tsx';
import { LinkFirstMessages } from './first-message-links.tsx';
import type { FoldedDialog } from './fold-dialogs.ts';
import { dialogRoute } from './use-dialog-links.ts';
import { type Dialogs, useDialogs } from './use-dialogs.ts';
import { type FirstMessage, useFirstMessage } from './use-first-message.ts';

interface DialogScreen {
  readonly dialogs: Dialogs;
  /** Of the newest dialog. */
  readonly first: FirstMessage | undefined;
  readonly texts: readonly string[];
  /** How many lists of dialogs are in memory. */
  readonly keptLists: () => number;
  readonly discard: (messageId: string) => void;
}

/** What the device shows of the newest dialog. */
export type DialogDeviceShows = 'nothing' | 'first message' | 'dialog';

export function openDialogDevice(
  member: FixtureMember,
  community: Community,
  shows: DialogDeviceShows = 'first message',
): { screen: DialogScreen; close: Release } {
  signIn(member);
  startCommunityStores();
  startChannelSync();
  const stopSync = startSync();
  const device = { screen: undefined as unknown as DialogScreen, close: () => {} };

  function Screen() {
    const channels = useCommunityChannels(community);
    const dialogs = useDialogs(community, channels);
    const { transport } = useTavrineTransport(community, channels[0], true, false, channels[0]?.idHex);
    const queries = useQueryClient().getQueryCache();
    const keptLists = () => queries.findAll({ queryKey: ['dialogs'] }).length;
    const [newest] = dialogs.dialogs;
    const texts = transport.messages.map(({ content }) => content);
    device.screen = { dialogs, first: undefined, texts, keptLists, discard: (id) => transport.discard?.(id) };
    const page = {
      community,
      communityId: community.idHex,
      me: member.pubkey,
      channels,
      members: [],
      openMessage: () => {},
    } as unknown as CommunityPage;
    return (
      <CommunityPageContext value={page}>
        {newest && shows === 'first message' && <OpenDialog key={newest.id} dialog={newest} channel={channels[0]!} />}
        {newest && shows === 'dialog' && <DialogView route={dialogRoute(community.idHex, newest.id)} />}
      </CommunityPageContext>
    );
  }
  interface OpenDialogProps {
    readonly dialog: FoldedDialog;
    readonly channel: Parameters<typeof useFirstMessage>[1];
  }
  function OpenDialog({ channel, dialog }: OpenDialogProps): null {
    const first = useFirstMessage(dialog, channel);
    device.screen = { ...device.screen, first };
    return null;
  }
  const Account = () => (
    <CurrentUserContext value={useCurrentUser()}>
      <WireSync />
      <CommunityWireSync />
      <ControlPlaneSweep />
      <LinkFirstMessages community={community} />
      <ReadMarkerContext value={{ lastReadNow: () => 0, markRead: () => {} }}>
        <MemoryRouter>
          <Screen />
        </MemoryRouter>
      </ReadMarkerContext>
    </CurrentUserContext>
  );
  const close = showScreen(<Account />);
  markBootSettled();
  device.close = () => {
    close();
    stopSync();
  };
  return device;
}
