import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { MediaHoldContext, type MediaHold } from '#src/media/hold/media-hold.ts';
import { revealMedia } from '#src/media/hold/revealed-media.ts';
import type { MediaView } from '../content/token-view.ts';
import { HeldPreviews } from '../cards/held-previews.tsx';
import { PreviewCard } from '../cards/preview-card.tsx';

const READER = 'a1'.repeat(32);
const FILM = 'https://youtu.be/dQw4w9WgXcQ';

/** Renders the link in a message by the user. */
function showLink(url: string): Promise<HTMLElement> {
  const media = { messageId: url, holdReason: () => undefined, reveal: () => revealMedia(url) };
  return show(
    <PreviewCard token={{ type: 'link-embed', url }} author={READER} media={media as unknown as MediaView} />,
  );
}

async function show(content: ReactNode): Promise<HTMLElement> {
  const host = document.body.appendChild(document.createElement('div'));
  const root = createRoot(host);
  onTestFinished(() => {
    act(() => root.unmount());
    host.remove();
  });
  const hold: MediaHold = { mode: 'trusted', media: () => false, host: (author) => author !== READER };
  await act(async () =>
    root.render(
      <QueryClientProvider client={new QueryClient()}>
        <MediaHoldContext value={hold}>{content}</MediaHoldContext>
      </QueryClientProvider>,
    ),
  );
  return host;
}

test.each([
  FILM,
  'https://www.youtube.com/playlist?list=PL1',
  'https://open.spotify.com/track/4cOdK2wGLETKBW3PvgPWqT',
  'https://x.com/ada/status/20',
  'https://github.com/rooftop/kettle',
  'https://bsky.app/profile/ada.example/post/3k',
  'https://en.wikipedia.org/wiki/Roof',
  'https://news.ycombinator.com/item?id=1',
])('the preview of %s sends no request before a click, even in the reader’s own message', async (url) => {
  const ask = vi.spyOn(globalThis, 'fetch');
  const message = await showLink(url);
  expect(message.querySelector('img, iframe')).toBeNull();
  expect(ask).not.toHaveBeenCalled();
});

test('a click loads the preview of a video', async () => {
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('', { status: 404 }));
  const message = await showLink(FILM);
  const load = [...message.querySelectorAll('button')].find(({ textContent }) => textContent === 'Load previews');
  await act(async () => load!.click());
  expect(message.querySelector('img')?.src).toContain('dQw4w9WgXcQ');
});

test.each([
  ['https://weather.example/roof', false],
  ['https://github.com/rooftop/kettle', true],
])('without a preview service, a new member’s link to %s offers to load a preview: %s', async (url, isOffered) => {
  vi.stubGlobal('ENV', { LINK_PREVIEW_ENDPOINT: '' });
  const shown = await show(<HeldPreviews tokens={[{ type: 'link-embed', url }]} onLoad={() => {}} />);
  expect(shown.querySelector('button') !== null).toBe(isOffered);
  vi.unstubAllGlobals();
});
