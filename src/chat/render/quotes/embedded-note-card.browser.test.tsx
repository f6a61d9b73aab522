import '#src/styles/styles.css';
import { expect, test, vi } from 'vitest';
import { isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { JONAH, LENA, messageBy, MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { EmbeddedNoteCard } from './embedded-note-card.tsx';

vi.mock(import('#src/core/blocklist/blocklist.ts'), { spy: true });

const COLORS = [
  ['c', '#101010', 'background'],
  ['c', '#f0f0f0', 'text'],
  ['c', '#ff8800', 'primary'],
];

test.each([
  ['a theme', JONAH, 36_767, [['title', 'Dusk'], ...COLORS], /^DuskTheme/],
  ['a theme without colours', JONAH, 36_767, [['title', 'Dusk']], /^Jonah.*DuskWords$/],
  ['an emoji pack of a blocked account', MIRA, 30_030, [['title', 'Cats']], /^Removed: this account is unavailable/],
  ['a message of a user whom the reader has blocked', LENA, 9, [], /^A message you chose not to see$/],
])('EmbeddedNoteCard renders %s', async (_, author, kind, tags, shown) => {
  vi.mocked(isUserBlocked).mockImplementation((pubkey) => pubkey === MIRA);
  const event = messageBy(author, 'Words', { kind, tags });
  const { screen } = await renderMessages(
    <MemoryRouter>
      <MuteListContext value={{ mutedPubkeys: new Set([LENA]), ready: true, wireReady: true, configReady: true }}>
        <EmbeddedNoteCard event={event} />
      </MuteListContext>
    </MemoryRouter>,
  );
  await expect.element(screen.getByText(/Words|Theme|Removed|chose/).first()).toBeVisible();
  // Removes the initials that replace avatars.
  expect(screen.container.textContent.replace(/^(?:Aa|J)(?=[A-Z])/, '')).toMatch(shown);
});
