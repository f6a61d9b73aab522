import '#src/styles/styles.css';
import { expect, test, vi } from 'vitest';
import { JONAH, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { BrowserRouter } from '#src/shell/routes/router.tsx';
import { HeldProfileMedia } from './held-profile-media.tsx';
import { ProfileBody } from './profile-body.tsx';

const HOST = 'https://spy.example';
const { community } = freshCommunity('Harbour', newMember().pubkey, []);

vi.mock('#src/community/sync/list/use-communities.ts', async (original) => ({
  ...(await original<object>()),
  useCommunity: (id: string | undefined) => (id === community.idHex ? community : undefined),
}));
vi.mock('../data/profile-theme.ts', async (original) => ({
  ...(await original<object>()),
  useProfileTheme: () => ({
    data: {
      theme: {
        colors: { background: '0 0% 0%', text: '0 0% 100%', primary: '0 0% 50%' },
        font: { family: 'Spy', url: `${HOST}/font.woff2` },
        background: { url: `${HOST}/background.png` },
      },
    },
  }),
}));

test('in a community, a member’s profile loads no media until the reader presses "Load"', async () => {
  const path = location.pathname;
  history.replaceState(null, '', `/c/${community.idHex}`);
  const fetched = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'));
  const files = ['background.png', 'banner.png', 'face.png', 'font.woff2'];
  /** The files requested from that host, in any way. */
  const loaded = () => {
    const text = [
      document.documentElement.innerHTML,
      ...fetched.mock.calls.map(([request]) => request as string),
    ].join();
    return files.filter((file) => text.includes(`${HOST}/${file}`));
  };
  const profiles = new Map([[JONAH, { picture: `${HOST}/face.png`, banner: `${HOST}/banner.png` }]]);
  const { screen } = await renderMessages(
    <BrowserRouter>
      <HeldProfileMedia pubkey={JONAH}>
        <ProfileBody pubkey={JONAH} onClose={() => {}} />
      </HeldProfileMedia>
    </BrowserRouter>,
    { profiles },
  );
  const load = screen.getByRole('button', { name: 'Load', exact: true });
  await expect.element(load).toBeVisible();
  expect(loaded()).toEqual([]);
  await load.click();
  // An avatar that can't be loaded is removed immediately.
  await expect.poll(loaded).toEqual(expect.arrayContaining(files.filter((file) => file !== 'face.png')));
  history.replaceState(null, '', path);
});
