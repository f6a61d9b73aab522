import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { createPortal } from 'react-dom';
import { expect, onTestFinished, test, vi } from 'vitest';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { dmReadKey } from '#src/core/names/room-keys.ts';
import { authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { joinPeerKey } from '../../conversation-key.ts';
import { setUnreadDms } from '../../read-marks/unread-dms.ts';
import { PeopleOnRail } from './people-on-rail.tsx';

const [MEMBER, KEPT] = ['a', 'b'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey];
const pictureOf = (pubkey: Pubkey) => `https://pictures.example/${pubkey}.png`;

test('the rail loads no avatar of a user who is only known as a community member', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // updates happen outside of `act`
  const queryClient = new QueryClient();
  for (const pubkey of [MEMBER, KEPT]) {
    queryClient.setQueryData(authorQueryKey(pubkey), { metadata: { picture: pictureOf(pubkey) } });
  }
  setUnreadDms([joinPeerKey([MEMBER])]);
  const place = document.createElement('div');
  const rail = (
    <AppContext value={settingsOf({ railLayout: [{ type: 'item', key: dmReadKey(KEPT) }] })}>
      <MemoryRouter>
        <PeopleOnRail />
      </MemoryRouter>
    </AppContext>
  );
  onTestFinished(showScreen(createPortal(rail, place), queryClient));
  const shown = () => [...place.querySelectorAll('img')].map(({ src }) => src);
  await vi.waitFor(() => expect(shown()).toEqual([pictureOf(KEPT)]));
  expect(place.querySelectorAll('a')).toHaveLength(2);
});
