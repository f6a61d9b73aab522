import 'fake-indexeddb/auto';
import { useContext } from 'react';
import { expect, test, vi } from 'vitest';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { revealMedia } from '#src/media/hold/revealed-media.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { ShowAvatarsContext } from '#src/shell/ui/people/avatar.tsx';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { HeldProfileMedia } from './held-profile-media.tsx';

test('in direct messages, a stranger’s profile loads no avatar until the reader reveals its media', async () => {
  const [me, stranger] = [newMember(), newMember()];
  await openScreenRelay();
  signIn(me);
  let isShown: boolean | undefined;
  function Avatar(): null {
    isShown = useContext(ShowAvatarsContext)('https://spy.example/face.png', stranger.pubkey);
    return null;
  }
  const close = showScreen(
    <MemoryRouter initialEntries={['/dm']}>
      <HeldProfileMedia pubkey={stranger.pubkey}>
        <Avatar />
      </HeldProfileMedia>
    </MemoryRouter>,
  );
  await vi.waitFor(() => expect(isShown).toBe(false));
  revealMedia(stranger.pubkey);
  await vi.waitFor(() => expect(isShown).toBe(true));
  close();
});
