import '#src/styles/styles.css';
import { expect, test } from 'vitest';
import { dmReadKey } from '#src/core/names/room-keys.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { JONAH, LENA, MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { joinPeerKey } from '../../conversation-key.ts';
import { setUnreadDms } from '../../read-marks/unread-dms.ts';
import { PeopleOnRail } from './people-on-rail.tsx';

test('the rail shows users with unread messages unless showRecentRailDms is off, and no blocked users', async () => {
  setUnreadDms([joinPeerKey([MIRA])]);
  const { screen, settings } = await renderMessages(
    <MuteListContext value={{ mutedPubkeys: new Set([LENA]), ready: true, wireReady: true, configReady: true }}>
      <MemoryRouter>
        <PeopleOnRail />
      </MemoryRouter>
    </MuteListContext>,
    { config: { railLayout: [LENA, JONAH].map((pubkey) => ({ type: 'item', key: dmReadKey(pubkey) })) } },
  );
  const names = () =>
    screen
      .getByRole('link')
      .elements()
      .map((link) => link.textContent);
  await expect.poll(names).toEqual([expect.stringContaining('Mira'), expect.stringContaining('Jonah')]);
  settings.updateConfig((config) => ({ ...config, showRecentRailDms: false }));
  await expect.poll(names).toEqual([expect.stringContaining('Jonah')]);
});
