import { afterEach, expect, it, vi } from 'vitest';
import { forgetSilentHosts } from '#src/core/media/open-picture.ts';
import { downscaleImage } from './downscale-image.ts';

vi.mock('#src/shell/ui/people/canvas-readback.ts', () => ({ isCanvasReadbackReliable: () => true }));

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  forgetSilentHosts();
});

it('a server that never answers does not block images of other servers', async () => {
  const limit = new AbortController();
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(limit.signal);
  const fetched = vi.fn<(url: string, init?: RequestInit) => Promise<Response>>((url, init) =>
    url.includes('dead.example')
      ? new Promise((_resolve, reject) => {
          init?.signal?.addEventListener('abort', () => reject(new Error('too late')));
        })
      : Promise.resolve(new Response(null, { status: 404 })),
  );
  vi.stubGlobal('fetch', fetched);
  const hung = Array.from({ length: 6 }, (_, at) =>
    downscaleImage({ url: `https://dead.example/${at}.png`, size: 32, still: false }),
  );
  const other = downscaleImage({ url: 'https://alive.example/a.png', size: 32, still: false });
  await vi.waitFor(() => expect(fetched).toHaveBeenCalledTimes(6));

  limit.abort();
  await Promise.all([...hung, other]);
  expect(fetched).toHaveBeenLastCalledWith('https://alive.example/a.png', expect.anything());
});

it('a server that failed to send one image in time is still asked for others', async () => {
  const fetched = vi
    .fn<typeof fetch>()
    .mockImplementation(() => Promise.resolve(new Response(new ReadableStream({ start: (body) => body.error() }))));
  vi.stubGlobal('fetch', fetched);
  for (const name of ['large', 'small']) {
    await downscaleImage({ url: `https://slow.example/${name}.png`, size: 32, still: false });
  }
  expect(fetched).toHaveBeenCalledTimes(2);
});
