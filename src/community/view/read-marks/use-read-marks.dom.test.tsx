import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { ReadMarkerContext } from '#src/accounts/read-marks/read-state-context.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import type { TimelineEntry } from '#src/chat/timeline/entries/types.ts';
import { CommunityPageContext, type CommunityPage } from '../community-page.ts';
import { useReadMarks } from './use-read-marks.ts';

const entries = ['ann', 'eve', 'ben', 'dan', 'cat'].map((pubkey, index): TimelineEntry => {
  const createdAt = 10 + index;
  const message = { id: `by ${pubkey}`, pubkey, created_at: createdAt, kind: 9, tags: [], content: `It is ${pubkey}` };
  return { type: 'chat', id: `chat:${message.id}`, createdAt, message };
});

const Channel = () =>
  useReadMarks({
    id: 'c' as ChannelId,
    entries,
    doubtfulIds: new Set(['by dan']),
    hasNewer: false,
    hasOlder: false,
    isSyncing: false,
  });

test('the unread marker is at the first new message that the reader can see', () => {
  const screen = document.createElement('div');
  const mutes = { mutedPubkeys: new Set(['eve']), ready: true, wireReady: true, configReady: true };
  act(() =>
    createRoot(screen).render(
      <AppContext value={settingsOf({ mutedWords: ['ben'] })}>
        <MuteListContext value={mutes}>
          <ReadMarkerContext value={{ lastReadNow: () => 10, markRead: () => {} }}>
            <CommunityPageContext value={{ me: 'me' } as unknown as CommunityPage}>
              <Channel />
            </CommunityPageContext>
          </ReadMarkerContext>
        </MuteListContext>
      </AppContext>,
    ),
  );
  expect(screen.textContent).toBe('by cat');
});
