import { expect, test } from 'vitest';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { ADA, INES, JONAH, LENA, MIRA, renderMessages } from '../timeline/message/message.fixture.tsx';
import { TypingIndicator } from './typing-indicator.tsx';

const everybody = [ADA, MIRA, JONAH, LENA, INES];

test.each([
  ['nobody', [], [], ''],
  ['four, one of them muted', everybody.slice(0, 4), [MIRA], 'Ada Jonah Lena'],
  ['five', everybody, [], 'Ada Mira Jonah +2'],
])('TypingIndicator with %s typing', async (_, pubkeys, muted, shown) => {
  const mutes = { mutedPubkeys: new Set<string>(muted), ready: true, wireReady: true, configReady: true };
  const { screen } = await renderMessages(
    <MuteListContext value={mutes}>
      <TypingIndicator pubkeys={pubkeys} />
    </MuteListContext>,
  );
  const avatars = () =>
    screen
      .getByRole('img')
      .elements()
      .map((avatar) => avatar.getAttribute('aria-label'));
  const others = () =>
    screen
      .getByText(/^\+\d/)
      .elements()
      .map((disc) => disc.textContent);
  await expect.poll(() => [...avatars(), ...others()].join(' ')).toBe(shown);
});
