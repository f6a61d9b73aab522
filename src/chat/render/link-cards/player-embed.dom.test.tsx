import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { MediaHoldContext, type MediaHold } from '#src/media/hold/media-hold.ts';
import { revealMedia } from '#src/media/hold/revealed-media.ts';
import type { MediaView } from '../content/token-view.ts';
import { PlayerEmbed } from './player-embed.tsx';
import { parsePlayerLink } from './players.ts';

const READER = 'a1'.repeat(32);
const FILM = 'https://youtu.be/dQw4w9WgXcQ';

/** In a message of the reader. */
async function show(url: string): Promise<HTMLElement> {
  const host = document.body.appendChild(document.createElement('div'));
  const root = createRoot(host);
  onTestFinished(() => {
    act(() => root.unmount());
    host.remove();
  });
  const hold: MediaHold = { mode: 'trusted', media: () => false, host: (author) => author !== READER };
  const media = { messageId: url, holdReason: () => undefined, reveal: () => revealMedia(url) };
  await act(async () =>
    root.render(
      <QueryClientProvider client={new QueryClient()}>
        <MediaHoldContext value={hold}>
          <PlayerEmbed url={url} link={parsePlayerLink(url)!} media={media as unknown as MediaView} />
        </MediaHoldContext>
      </QueryClientProvider>,
    ),
  );
  return host;
}

test.each([FILM, 'https://open.spotify.com/track/4cOdK2wGLETKBW3PvgPWqT', 'https://x.com/ada/status/20'])(
  'the site of %s learns no address before a press, whoever has sent the link',
  async (url) => {
    const ask = vi.spyOn(globalThis, 'fetch');
    const message = await show(url);
    expect(message.querySelector('img, iframe')).toBeNull();
    expect(ask).not.toHaveBeenCalled();
  },
);

test('a press loads the preview of a film', async () => {
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('', { status: 404 }));
  const message = await show(FILM);
  const load = [...message.querySelectorAll('button')].find(({ textContent }) => textContent === 'Load previews');
  await act(async () => load!.click());
  expect(message.querySelector('img')?.src).toContain('dQw4w9WgXcQ');
});
