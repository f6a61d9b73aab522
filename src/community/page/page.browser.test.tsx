import '#src/styles/styles.css';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { CONFIGURED_COMMUNITY_ID, MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { parseRoutePath, type TavrineRoute } from '#src/shell/routes/route-path.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { useLocation } from '#src/shell/routes/router.tsx';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { CommunityPageContext, useCommunityPage, type CommunityPage } from '#src/community/view/community-page.ts';
import { ChannelColumn } from './column/channel-column.tsx';
import { PageMain } from './page-main.tsx';
import { PagePartsContext, type PageParts } from '#src/community/view/panes/page-parts.ts';
import { CommunityUnreadContext, type PageUnread } from '#src/community/view/read-marks/unread-context.ts';

const COMMUNITY = 'c'.repeat(64);
const HOME = `/c/${COMMUNITY}/${MAIN_CHANNEL_ID}`;
const channelOf = (name: string, category?: string, id = name) =>
  ({ idHex: id as ChannelId, name, category, isPrivate: false }) as unknown as CommunityChannel;
const CHANNELS = [
  channelOf('chat', undefined, MAIN_CHANNEL_ID),
  channelOf('noticeboard'),
  channelOf('antennas', 'Rooftop'),
  channelOf('pass-times', 'Rooftop'),
];
const markRead = vi.fn<PageUnread['markRead']>();
const unreadOf = (...ids: string[]): PageUnread => ({
  byChannel: new Map(ids.map((id) => [id as ChannelId, { latest: 7, mention: id === 'antennas' }])),
  markRead,
  markAllRead: () => {},
});

const loaded: string[] = [];
const paneOf = (name: string) =>
  lazyPart('elsewhere', async () => {
    loaded.push(name);
    return () => `${name} of ${useCommunityPage().name}`;
  });
const PARTS: PageParts = {
  panes: { topics: paneOf('topics'), dialogs: paneOf('dialogs') },
  channels: { views: {}, buttons: {} },
  places: { notifications: false, messages: true, settings: false },
};

function Page({ unread }: { readonly unread: PageUnread }) {
  const route = parseRoutePath(useLocation().pathname) as TavrineRoute;
  const channel = CHANNELS.find(({ idHex }) => idHex === route.channelId);
  const shared = {
    communityId: COMMUNITY,
    community: { idHex: COMMUNITY },
    name: 'Ostrel',
    channels: CHANNELS,
    channel,
    view: route.pane ?? 'channel',
    members: [],
    can: {},
  };
  return (
    <CommunityPageContext value={shared as unknown as CommunityPage}>
      <CommunityUnreadContext value={unread}>
        <ChannelColumn onSelect={() => {}} />
        {route.pane && <PageMain route={route} />}
      </CommunityUnreadContext>
    </CommunityPageContext>
  );
}

const open = (unread = unreadOf(), path = HOME) =>
  render(
    <AppProvider storageKey="page-test">
      <MemoryRouter initialEntries={[path]}>
        <PagePartsContext value={PARTS}>
          <Page unread={unread} />
        </PagePartsContext>
      </MemoryRouter>
    </AppProvider>,
  );

beforeEach(() => {
  localStorage.clear();
  const topicSubscriptions = CHANNELS.map(({ idHex }) => `${CONFIGURED_COMMUNITY_ID}:${idHex}`);
  localStorage.setItem('page-test', JSON.stringify({ topicSubscriptions }));
});

test('a pane loads when the pointer hovers over its link, and only existing panes have links', async () => {
  // On phones, the rail has these links.
  const [width, height] = [innerWidth, innerHeight];
  onTestFinished(() => page.viewport(width, height));
  await page.viewport(1300, 800);
  // Another test may have left the pointer where the link will be.
  await userEvent.unhover(document.body);
  const screen = await open();
  await expect.element(screen.getByRole('link', { name: 'Direct messages' })).toBeVisible();
  expect(screen.getByRole('link', { name: 'Notifications' }).elements()).toEqual([]);
  expect(screen.getByRole('link', { name: 'Feed' }).elements()).toEqual([]);
  expect(loaded).not.toContain('topics');
  const topics = screen.getByRole('link', { name: 'Topics' });
  await topics.hover();
  await expect.poll(() => loaded).toContain('topics');
  await topics.click();
  await expect.element(screen.getByText('topics of Ostrel')).toBeVisible();
});

test('the column links to every channel, and marks the current channel and unread mentions', async () => {
  const screen = await open(unreadOf('antennas'));
  await expect.element(screen.getByRole('link', { name: 'Chat' })).toHaveAttribute('aria-current', 'page');
  const antennas = screen.getByRole('group', { name: 'Rooftop' }).getByRole('link', { name: 'antennas' });
  await expect.element(antennas.getByRole('img', { name: 'You were mentioned' })).toBeVisible();
  await antennas.click();
  await expect.element(antennas).toHaveAttribute('aria-current', 'page');
  await expect.element(screen.getByRole('link', { name: 'Chat' })).not.toHaveAttribute('aria-current');
});

test('on a phone, the current channel is marked as unread while the column covers it', async () => {
  const [width, height] = [innerWidth, innerHeight];
  onTestFinished(() => page.viewport(width, height));
  await page.viewport(390, 844);
  const screen = await open(unreadOf(MAIN_CHANNEL_ID));
  const mark = screen.getByRole('link', { name: 'Chat' }).getByText('Unread messages');
  await expect.element(mark).toBeVisible();
  await page.viewport(1300, 800);
  await expect.element(mark).not.toBeVisible();
});

test('a folded category still shows unread channels, and stays folded at the next visit', async () => {
  const unread = unreadOf('antennas');
  const first = await open(unread);
  await first.getByRole('button', { name: 'Rooftop' }).click();
  await expect.element(first.getByRole('link', { name: 'pass-times' })).not.toBeInTheDocument();
  await expect.element(first.getByRole('link', { name: 'antennas' })).toBeVisible();
  await first.unmount();
  const second = await open(unreadOf());
  await expect.element(second.getByRole('button', { name: 'Rooftop' })).toHaveAttribute('aria-expanded', 'false');
  await expect.element(second.getByRole('link', { name: 'antennas' })).not.toBeInTheDocument();
});

test('a channel can be marked as read from its menu', async () => {
  const screen = await open(unreadOf('antennas'));
  await screen.getByRole('link', { name: 'antennas' }).click({ button: 'right' });
  await screen.getByRole('menuitem', { name: 'Mark as read' }).click();
  expect(markRead).toHaveBeenCalledWith('antennas', 7);
});

test('a muted channel is not marked as unread, and cannot be unmuted in a muted community', async () => {
  const screen = await open(unreadOf('pass-times'));
  const row = screen.getByRole('link', { name: 'pass-times' });
  const choose = async (name: string) => {
    await row.click({ button: 'right' });
    await screen.getByRole('menuitem', { name, exact: true }).click();
  };
  await expect.element(row).toHaveAccessibleName('pass-times Unread messages');
  await choose('Channel notifications');
  await screen.getByRole('menuitemradio', { name: 'Nothing' }).click();
  await expect.element(row).toHaveAccessibleName('pass-times');
  await choose('Unmute channel');
  await expect.element(row).toHaveAccessibleName('pass-times Unread messages');

  await screen.getByRole('button', { name: 'Community menu' }).click();
  await screen.getByRole('button', { name: 'Mute community' }).click();
  await expect.element(row).toHaveAccessibleName('pass-times');
  await row.click({ button: 'right' });
  await expect.element(screen.getByRole('menuitem', { name: 'Unmute channel' })).toBeDisabled();
});

test('the community menu closes by Escape and by a click elsewhere, which opens the link below it', async () => {
  const screen = await open();
  const title = screen.getByRole('button', { name: 'Community menu' });
  const leave = screen.getByRole('button', { name: 'Leave community' });
  const endings = [
    () => userEvent.keyboard('{Escape}'),
    () => document.body.dispatchEvent(new MouseEvent('click', { bubbles: true })),
    () => title.click(),
    () => screen.getByRole('link', { name: 'Topics' }).click(),
  ];
  for (const end of endings) {
    await title.click();
    await expect.element(leave).toBeVisible();
    await end();
    await expect.element(leave).not.toBeInTheDocument();
  }
  await expect.element(screen.getByRole('link', { name: 'Topics' })).toHaveAttribute('aria-current');
});
