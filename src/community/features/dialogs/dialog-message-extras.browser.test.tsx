import '#src/styles/styles.css';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { ChatMessage } from '#src/chat/timeline/message/chat-message.tsx';
import { JONAH, messageBy, MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import type { BandPlace } from './bands/assign-dialog-bands.ts';
import { DialogBand } from './bands/dialog-band.tsx';
import { DialogChips } from './dialog-card.tsx';

test('a band has no gap between messages of different authors', async () => {
  const band = { dialogId: 'd', title: 'Roofs', count: 2, color: 1, startsAbove: false };
  const places: readonly BandPlace[] = [
    { lanes: [], isBreak: false, band: { ...band, position: 'start', header: 'full' } },
    { lanes: [], isBreak: false, band: { ...band, position: 'end', header: 'none' } },
  ];
  const messages = [messageBy(MIRA, 'Is it tin?'), messageBy(JONAH, 'Copper')];
  await renderMessages(
    <MemoryRouter>
      {messages.map((event, at) => (
        <div key={event.id} className="flow-root">
          <DialogBand place={places[at]!} messageId={event.id} isCollapsed={false} isPlain={false} onAction={() => {}}>
            <ChatMessage event={event} />
          </DialogBand>
        </div>
      ))}
    </MemoryRouter>,
  );
  const parts = [...document.querySelectorAll('[style*="--dialog-band"]')].map((part) => part.getBoundingClientRect());
  expect(parts).toHaveLength(2);
  expect(parts[1]!.top - parts[0]!.bottom).toBeLessThan(1);
});

test('DialogChips shows a few of 40 hashtags, and all of them after “View all”', async () => {
  await page.viewport(390, 844);
  const tags = Array.from({ length: 40 }, (_, at) => `hashtag-number-${at}`);
  const { screen } = await renderMessages(<DialogChips topicNames={['Weather']} tags={tags} canShowAll />);
  await expect.element(screen.getByText('#hashtag-number-4')).toBeVisible();
  expect(screen.container.getBoundingClientRect().height).toBeLessThan(120);
  await screen.getByRole('button', { name: 'View all' }).click();
  await expect.element(screen.getByText('#hashtag-number-39')).toBeVisible();
});
