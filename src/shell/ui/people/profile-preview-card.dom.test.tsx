import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import { until } from '#src/core/until.fixture.ts';
import { RouteNavigationContext, type RouteNavigation } from '#src/shell/routes/navigation.ts';
import { ProfileCardContext, ProfileCardProvider, ProfilePreviewCard } from './profile-preview-card.tsx';

vi.mock(import('#src/core/blocklist/blocklist.ts'), { spy: true });
const MIRA = 'a1'.repeat(32);
// Without this, slow loading would be taken for a missing connection.
beforeEach(() => void vi.stubGlobal('fetch', async () => new Response()));
afterEach(() => {
  vi.unstubAllGlobals();
  vi.mocked(isUserBlocked).mockReset();
});

async function press(): Promise<{ readonly card: string | undefined; readonly openedPath: unknown }> {
  const navigate = vi.fn<(path: string) => void>();
  const navigation = { location: { current: { pathname: '/' } }, navigate: { current: navigate } };
  const host = document.body.appendChild(document.createElement('div'));
  const root = createRoot(host);
  await act(async () =>
    root.render(
      <RouteNavigationContext value={navigation as unknown as RouteNavigation}>
        <ProfileCardContext value={() => <p>About Mira</p>}>
          <ProfileCardProvider>
            <ProfilePreviewCard pubkey={MIRA}>
              <button type="button">Mira</button>
            </ProfilePreviewCard>
          </ProfileCardProvider>
        </ProfileCardContext>
      </RouteNavigationContext>,
    ),
  );
  await act(async () => host.querySelector('button')?.click());
  const cardText = () => document.querySelector('[role=dialog]')?.textContent ?? undefined;
  await until(() => expect(cardText() ?? navigate.mock.lastCall).toBeDefined());
  const card = cardText();
  await act(async () => root.unmount());
  host.remove();
  return { card, openedPath: navigate.mock.lastCall?.[0] };
}

test('a click on a name opens the profile card, or the profile page if the user is blocked', async () => {
  expect(await press()).toEqual({ card: 'About Mira', openedPath: undefined });
  vi.mocked(isUserBlocked).mockReturnValue(true);
  expect(await press()).toEqual({ card: undefined, openedPath: expect.stringMatching(/^\/npub1/) });
});
