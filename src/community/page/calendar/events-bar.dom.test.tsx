import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { type ChannelTools, ChannelToolsContext } from '#src/community/view/channel/channel-tools.ts';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import type { ChannelCalendarSource } from '#src/community/view/transport/channel-calendar.ts';
import { EventsBar } from './events-bar.tsx';

vi.mock('#src/community/view/page-dialogs.ts', () => ({ useOpenPageDialog: () => () => {} }));
const source = { events: [], rsvps: new Map() } as unknown as ChannelCalendarSource;

function Channel({ idHex }: { readonly idHex: string }) {
  const [tools, setTools] = useState<ChannelTools>({ areEventsOpen: true });
  return (
    <CommunityPageContext value={{ channel: { idHex } } as unknown as CommunityPage}>
      <ChannelToolsContext value={[tools, setTools, source]}>
        <EventsBar />
        <output>{tools.areEventsOpen ? 'open' : 'closed'}</output>
      </ChannelToolsContext>
    </CommunityPageContext>
  );
}

test('the events bar closes when the user opens another channel', async () => {
  const host = document.createElement('div');
  const root = createRoot(host);
  const shown = () => host.querySelector('output')?.textContent;
  await act(async () => root.render(<Channel idHex="a1" />));
  expect(shown()).toBe('open');
  await act(async () => root.render(<Channel idHex="b2" />));
  expect(shown()).toBe('closed');
  await act(async () => root.unmount());
});
