import { expect, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import type { TimelineMessage } from '../../timeline/fold/types.ts';
import { ADA, INES, JONAH, LENA, messageBy, MIRA, renderMessages } from '../../timeline/message/message.fixture.tsx';
import { Arrivals } from './arrivals.tsx';

test('Arrivals announces one new message by its text, and several by their number and authors', async () => {
  const fold = messageBy(INES, 'Buy antennas', { created_at: nowSeconds() + 1 });
  const mutes = { mutedPubkeys: new Set([LENA]), ready: true, wireReady: true, configReady: true };
  const draw = (messages: readonly TimelineMessage[]) => (
    <MuteListContext value={mutes}>
      <Arrivals messages={messages} quarantinedIds={new Set([fold.id])} />
    </MuteListContext>
  );
  let messages = [messageBy(MIRA, 'Is the ladder back?')];
  const { update } = await renderMessages(draw(messages));
  const heard: string[] = [];
  const region = document.querySelector('[aria-live="polite"]') as HTMLElement;
  new MutationObserver(() => region.textContent && heard.push(region.textContent)).observe(region, {
    childList: true,
    subtree: true,
  });
  const arrive = (...arrivals: readonly TimelineMessage[]) => update(draw((messages = [...messages, ...arrivals])));
  const now = (pubkey: typeof ADA, content: string) => messageBy(pubkey, content, { created_at: nowSeconds() + 1 });

  arrive(messageBy(JONAH, 'From yesterday'), now(ADA, 'Mine'), now(LENA, 'Muted'), fold, now(JONAH, 'I **have** it'));
  await expect.poll(() => heard).toEqual(['Jonah: I have it ']);
  arrive(now(JONAH, 'It leans'));
  arrive(now(JONAH, 'on the shed'));
  await expect.poll(() => heard.slice(1)).toEqual(['2 new messages from Jonah']);
  arrive(now(JONAH, 'Or did'), now(MIRA, 'It does'));
  await expect.poll(() => heard.slice(2)).toEqual(['2 new messages from 2 people']);
});

test('Arrivals announces an author without a profile by identityOverride, and never the reader', async () => {
  const messageExtras = ({ pubkey }: TimelineMessage) => ({
    identityOverride: { name: 'anon1234', isReader: pubkey === 'reader' },
  });
  const draw = (messages: readonly TimelineMessage[]) => <Arrivals messages={messages} messageExtras={messageExtras} />;
  const { update } = await renderMessages(draw([]));
  const now = (pubkey: string, content: string) => ({
    ...messageBy(ADA, content, { created_at: nowSeconds() + 1 }),
    pubkey,
  });
  update(draw([now('reader', 'Which coach?'), now('1234', 'Coach 7')]));
  const region = document.querySelector('[aria-live="polite"]') as HTMLElement;
  await expect.poll(() => region.textContent.trim()).toBe('anon1234: Coach 7');
});
