import '#src/styles/styles.css';
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { encryptAttachmentFile } from '#src/core/media/attachment-crypto.ts';
import { forgetOpenedPictures } from '#src/core/media/opened-pictures.ts';
import { paintPicture } from '#src/core/media/painted-picture.fixture.ts';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { Avatar, AvatarFallback, AvatarImage, DrawImageContext } from '#src/shell/ui/people/avatar.tsx';
import { CustomEmojiImage } from './custom-emoji-image.tsx';
import { clearDownscaleCache } from './downscale-cache.ts';
import { drawDownscaledImage } from './downscaled-image.tsx';
import { FallbackImage } from './fallback-image.tsx';

const PICTURE_URL = 'https://newcomer.example/me.png';
/** Each line draws the previous one ten times, which would result in a billion shapes. */
const LINES = Array.from({ length: 9 }, (_, at) => `<g id="g${at + 1}">${`<use href="#g${at}"/>`.repeat(10)}</g>`);
const DRAWING = `<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><defs><path id="g0" d="M0 0h1v1z"/>${LINES.join('')}</defs><use href="#g9"/></svg>`;

afterEach(() => {
  clearDownscaleCache();
  forgetOpenedPictures();
  vi.restoreAllMocks();
});

const show = (url: string, imeta?: object) =>
  render(
    <AppProvider storageKey="others-pictures">
      <DrawImageContext value={drawDownscaledImage}>
        <Avatar>
          <AvatarImage src={url} imeta={imeta} alt="face" />
          <AvatarFallback>N</AvatarFallback>
        </Avatar>
        <CustomEmojiImage name="wave" url={url} fallback=":wave:" />
        <FallbackImage src={url} alt="banner" fallback="no banner" />
      </DrawImageContext>
    </AppProvider>,
  );

test.each([
  ['as an SVG', 'image/svg+xml'],
  ['as a PNG', 'image/png'],
])('an SVG that could freeze the page is not shown, served %s', async (_, type) => {
  vi.spyOn(globalThis, 'fetch').mockImplementation(
    async () => new Response(DRAWING, { headers: { 'content-type': type } }),
  );
  const { container } = await show(PICTURE_URL);
  await expect.poll(() => container.textContent).toBe('N:wave:no banner');
  expect(container.querySelectorAll('img')).toHaveLength(0);
});

test('an image that can’t be fetched by the page is not shown', async () => {
  vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'));
  const { container } = await show(PICTURE_URL);
  await expect.poll(() => container.textContent).toBe('N:wave:no banner');
});

test('an encrypted SVG is not shown as an avatar', async () => {
  const { file, ...encryption } = await encryptAttachmentFile(new File([DRAWING], 'me.svg'));
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response(file));
  const { container } = await show(PICTURE_URL, {
    mime: 'image/svg+xml',
    encryption: { algorithm: 'aes-gcm', ...encryption },
  });
  await expect.poll(() => container.querySelector('.avatar img')).toBeNull();
  expect(container.querySelector('.avatar')?.textContent).toBe('N');
});

test('the shown image is the one that was checked, not a second download', async () => {
  const photo = await paintPicture(30, 20);
  const answers = [photo, DRAWING, DRAWING, DRAWING];
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response(answers.shift()));
  const { container } = await render(
    <AppProvider storageKey="others-pictures">
      <FallbackImage src={PICTURE_URL} alt="banner" />
    </AppProvider>,
  );
  await expect.poll(() => container.querySelector('img')?.naturalWidth).toBe(30);
  expect(container.querySelector('img')?.src).toMatch(/^blob:/);
});
