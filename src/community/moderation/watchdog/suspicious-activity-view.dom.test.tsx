import 'fake-indexeddb/auto';
import { createRef } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { deviceSeconds } from '#src/core/clock.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { ChannelFixture, newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { ingestChannelMessages } from '#src/community/sync/store/ingest-channel-messages.ts';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { SuspiciousActivityView } from './suspicious-activity-view.tsx';

const { ban } = vi.hoisted(() => ({
  ban: vi.fn<(request: object) => Promise<object>>(async () => ({ rekeyed: true })),
}));
vi.mock('../actions/use-moderation.ts', () => ({
  useModeration: () => ({ ban, canBan: () => true, canKick: () => false }),
}));

const banButtonIn = (find: () => ParentNode | null | undefined) =>
  vi.waitFor(() => {
    const buttons = [...(find()?.querySelectorAll('button') ?? [])];
    const button = buttons.find(({ textContent }) => textContent === 'Ban');
    expect(button).toBeDefined();
    return button!;
  }, 5_000);

test('the Ban button asks for confirmation before it bans a member', async () => {
  await openScreenRelay();
  const [me, mallory] = [newMember(), newMember()];
  signIn(me);
  markBootSettled();
  const general = new ChannelFixture();
  await ingestChannelMessages(general.communityIdHex, [
    await general.row('first!', { from: mallory, at: deviceSeconds() + 86_400 }),
  ]);
  const page = {
    community: { idHex: general.communityIdHex, relays: [], heldRoots: [] },
    channels: [{ idHex: general.idHex }],
    me: me.pubkey,
    members: [mallory.pubkey],
  } as unknown as CommunityPage;
  const view = createRef<HTMLDivElement>();
  onTestFinished(
    showScreen(
      <CommunityPageContext value={page}>
        <div ref={view}>
          <SuspiciousActivityView />
        </div>
      </CommunityPageContext>,
    ),
  );
  (await banButtonIn(() => view.current)).click();
  const confirm = await banButtonIn(() => document.querySelector('[role=alertdialog]'));
  expect(ban).not.toHaveBeenCalled();
  confirm.click();
  await vi.waitFor(() => expect(ban).toHaveBeenCalledWith({ target: mallory.pubkey, forceRotate: true }));
});
