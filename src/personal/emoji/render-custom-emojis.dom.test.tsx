import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { MediaHoldContext } from '#src/media/hold/media-hold.ts';
import { EmojiTextContext } from '#src/shell/ui/people/people-context.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { drawEmojiText } from './render-custom-emojis.tsx';

const tags = [
  ['emoji', 'wave', 'https://known.example/wave.png'],
  ['emoji', 'spy', 'https://spy.example/spy.png'],
];
const hold = {
  mode: 'known' as never,
  media: (pubkey: string) => pubkey === 'stranger',
  host: (_: string, url: string) => url.includes('spy'),
};

test('drawEmojiText leaves a text with thousands of emoji as it is', () => {
  const [text, pubkey] = [':wave:'.repeat(10_000), 'friend'];
  expect(drawEmojiText({ pubkey, text, tags })).toBe(text);
});

test.each([
  ['whose media loads, except from one host', 'friend', 'Mira  :spy:#iend'],
  ['whose media is held back', 'stranger', 'Mira :wave: :spy:#nger'],
])('the emoji in the name of a user %s', (_, pubkey, text) => {
  const host = document.createElement('div');
  const root = createRoot(host);
  act(() =>
    root.render(
      <AppContext value={settingsOf()}>
        <MediaHoldContext value={hold}>
          <EmojiTextContext value={drawEmojiText}>
            <UserName pubkey={pubkey} name="Mira :wave: :spy:" tags={tags} />
          </EmojiTextContext>
        </MediaHoldContext>
      </AppContext>,
    ),
  );
  // Emoji that are shown as images leave no text. With them, anybody could look like Mira.
  expect(host.textContent).toBe(text);
  act(() => root.unmount());
});
