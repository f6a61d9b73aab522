import '#src/styles/styles.css';
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { paintPicture } from '#src/core/media/painted-picture.fixture.ts';
import { setReduceEffects } from '#src/shell/gestures/reduced-effects.ts';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { CustomEmojiImage } from './custom-emoji-image.tsx';
import { clearDownscaleCache } from './downscale-cache.ts';

afterEach(() => {
  clearDownscaleCache();
  setReduceEffects(false);
  vi.restoreAllMocks();
});

const show = (urls: readonly string[]) =>
  render(
    <AppProvider storageKey="emoji-test">
      {urls.map((url, index) => (
        <CustomEmojiImage key={index} name="wave" url={url} className="inline-block size-8" fallback=":wave:" />
      ))}
    </AppProvider>,
  );

test('a large emoji image is fetched once and shown as a small copy', async () => {
  const picture = await paintPicture(512, 512);
  const fetched = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response(picture));
  const { container } = await show(['https://a.example/large.png', 'https://a.example/large.png']);
  await vi.waitFor(() => expect(container.querySelectorAll('img')).toHaveLength(2));
  const images = [...container.querySelectorAll('img')];
  await Promise.all(images.map((image) => image.decode()));
  expect(images.map(({ src, naturalWidth }) => [src.slice(0, 5), naturalWidth])).toEqual([
    ['blob:', 64],
    ['blob:', 64],
  ]);
  expect(fetched).toHaveBeenCalledOnce();
});

test('an emoji image in a private network is not fetched', async () => {
  const fetched = vi.spyOn(globalThis, 'fetch');
  const { container } = await show(['http://192.168.1.1/wave.png']);
  expect(container.textContent).toBe(':wave:');
  expect(fetched).not.toHaveBeenCalled();
});
