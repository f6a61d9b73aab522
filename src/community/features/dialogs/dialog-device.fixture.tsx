// For tests: a device of a member who has one dialog open.
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Release } from '#src/core/contracts/release.ts';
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
import { startCommunityStores } from '#src/community/sync/store/start-community-stores.ts';
import { CommunityWireSync } from '#src/community/sync/wire/community-wire-sync.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { useTavrineTransport } from '#src/community/view/transport/use-tavrine-transport.ts';
import type { FoldedDialog } from './fold-dialogs.ts';
import { type Dialogs, useDialogs } from './use-dialogs.ts';
import { type FirstMessage, useFirstMessage } from './use-first-message.ts';

interface DialogScreen {
  readonly dialogs: Dialogs;
  /** Of the newest dialog. */
  readonly first: FirstMessage | undefined;
  readonly texts: readonly string[];
}

export function openDialogDevice(
  member: FixtureMember,
  community: Community,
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
    const [newest] = dialogs.dialogs;
    device.screen = { dialogs, first: undefined, texts: transport.messages.map(({ content }) => content) };
    const page = { community, communityId: community.idHex, me: member.pubkey, channels } as unknown as CommunityPage;
    return (
      <CommunityPageContext value={page}>
        {newest && <OpenDialog key={newest.id} dialog={newest} dialogs={dialogs} channel={channels[0]!} />}
      </CommunityPageContext>
    );
  }
  interface OpenDialogProps {
    readonly dialog: FoldedDialog;
    readonly dialogs: Dialogs;
    readonly channel: Parameters<typeof useFirstMessage>[1];
  }
  function OpenDialog({ channel, dialog, dialogs }: OpenDialogProps): null {
    const first = useFirstMessage(dialog, channel, dialogs);
    device.screen = { ...device.screen, first };
    return null;
  }
  const Account = () => (
    <CurrentUserContext value={useCurrentUser()}>
      <WireSync />
      <CommunityWireSync />
      <ControlPlaneSweep />
      <Screen />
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
