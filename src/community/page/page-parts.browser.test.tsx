import '#src/styles/styles.css';
import type { ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { Listeners } from '#src/core/listeners.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { parseRoutePath, type TavrineRoute } from '#src/shell/routes/route-path.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { ReadStateProvider } from '#src/accounts/read-marks/read-state-provider.tsx';
import { ADA, JONAH, MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { ChatScopeContext } from '#src/chat/timeline/room/chat-scope.ts';
import { type CallStage, CallStageContext } from '#src/chat/timeline/room/stage-contexts.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { channelFromKeys } from '#src/community/sync/channels/build-channel-list.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { type ChannelCalls, ChannelCallsContext, useChannelCall } from '#src/community/view/channel/channel-calls.ts';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import {
  type ChannelParts,
  type ChannelRowPartProps,
  type ChannelViewProps,
  type PageParts,
  PagePartsContext,
} from '#src/community/view/panes/page-parts.ts';
import { ChannelColumn } from './column/channel-column.tsx';
import { PageHeader } from './page-header.tsx';
import { PageMain } from './page-main.tsx';

const { community } = freshCommunity('Ostrel', ADA, []);
const channelOf = (name: string, digits: string, view?: CommunityChannel['view']): CommunityChannel => ({
  ...channelFromKeys(community, digits.repeat(32) as ChannelId),
  name,
  ...(view && { view }),
});
const ANTENNAS = channelOf('antennas', 'a1');
const LOUNGE = channelOf('lounge', 'b2', 'voice');
const CHANNELS = [ANTENNAS, LOUNGE];
const FOLLOWED = { topicSubscriptions: [`${CONFIGURED_COMMUNITY_ID}:${ANTENNAS.idHex}`] };
const NOBODY: readonly Pubkey[] = [];

function Page() {
  const route = parseRoutePath(useLocation().pathname) as TavrineRoute;
  const channel = CHANNELS.find(({ idHex }) => idHex === route.channelId)!;
  const page = {
    communityId: community.idHex,
    community,
    name: 'Ostrel',
    me: ADA,
    channels: CHANNELS,
    channel,
    view: 'channel',
    members: [],
    can: { write: true, post: true },
  };
  return (
    <CommunityPageContext value={page as unknown as CommunityPage}>
      <ChatScopeContext value={{ kind: 'tavrine', community, channel }}>
        <ChannelColumn onSelect={() => {}} />
        <PageMain route={route} header={<PageHeader onBack={() => {}} />} />
      </ChatScopeContext>
    </CommunityPageContext>
  );
}

interface Filling {
  readonly channels?: Partial<ChannelParts>;
  readonly calls?: Partial<ChannelCalls>;
  readonly stage?: CallStage;
}

async function open({ calls, channels, stage }: Filling) {
  const parts: PageParts = {
    panes: {},
    channels: { views: {}, buttons: {}, ...channels },
    places: { notifications: false, messages: false, settings: false },
  };
  const { screen } = await renderMessages(
    <MemoryRouter initialEntries={[`/c/${community.idHex}/${ANTENNAS.idHex}`]}>
      <ReadStateProvider>
        <PagePartsContext value={parts}>
          <ChannelCallsContext value={{ membersOf: () => NOBODY, watch: () => () => {}, join: () => {}, ...calls }}>
            <CallStageContext value={stage}>
              <Page />
            </CallStageContext>
          </ChannelCallsContext>
        </PagePartsContext>
      </ReadStateProvider>
    </MemoryRouter>,
    { config: FOLLOWED },
  );
  return screen;
}

const partOf = <Props extends object>(Part: (props: Props) => ReactNode) => lazyPart('page', async () => Part);

test('a voice channel renders its own view, and other channels a chat', async () => {
  const Lounge = ({ header }: ChannelViewProps) => <main>{header}Take a seat</main>;
  const screen = await open({ channels: { views: { voice: partOf(Lounge) } } });
  await expect.element(screen.getByRole('textbox', { name: 'Message #antennas' })).toBeVisible();
  await screen.getByRole('link', { name: 'lounge' }).click();
  await expect.element(screen.getByText('Take a seat')).toBeVisible();
});

test('a channel row shows who is in its call, and a change re-renders only that row', async () => {
  const inCall = new Map<CommunityChannel, readonly Pubkey[]>();
  const changes = new Listeners<[CommunityChannel]>();
  const drawn: string[] = [];
  const InCall = ({ channel }: ChannelRowPartProps) => {
    drawn.push(channel.name);
    return <p>{`${useChannelCall(community, channel, NOBODY).inCall.length} in ${channel.name}`}</p>;
  };
  const join = vi.fn<ChannelCalls['join']>();
  const screen = await open({
    channels: { belowRow: partOf(InCall) },
    calls: {
      membersOf: (channel) => inCall.get(channel) ?? NOBODY,
      watch: (_, channel, onChange) => changes.subscribe((changed) => changed === channel && onChange()),
      join,
    },
  });
  await expect.element(screen.getByText('0 in antennas')).toBeVisible();
  drawn.length = 0;
  inCall.set(LOUNGE, [MIRA, JONAH]);
  changes.notify(LOUNGE);
  await expect.element(screen.getByText('2 in lounge')).toBeVisible();
  expect(new Set(drawn)).toEqual(new Set(['lounge']));
  await screen.getByRole('link', { name: 'lounge' }).click();
  expect(join).toHaveBeenCalledExactlyOnceWith(community, LOUNGE);
});

test('a call has a button in the header, a stage in its channel and a bar in the column', async () => {
  const draw = (text: string) => (place: HTMLElement) => {
    place.textContent = text;
    return () => place.replaceChildren();
  };
  const stage: CallStage = {
    scope: { kind: 'tavrine', community, channel: ANTENNAS },
    registerCallStageSlot: draw('the stage'),
    registerCallBarSlot: draw('the bar'),
  };
  const screen = await open({
    channels: { buttons: { join: partOf(() => <button type="button">Join voice</button>) } },
    stage,
  });
  await expect.element(screen.getByRole('button', { name: 'Join voice' })).toBeVisible();
  await expect.element(screen.getByText('the stage')).toBeVisible();
  await screen.getByRole('link', { name: 'lounge' }).click();
  await expect.element(screen.getByText('the stage')).not.toBeInTheDocument();
  await expect.element(screen.getByText('the bar')).toBeVisible();
});
