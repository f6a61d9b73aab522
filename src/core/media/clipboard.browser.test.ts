import { afterEach, expect, test, vi } from 'vitest';
import { canCopyImage } from './can-copy-image.ts';
import { copyImage } from './clipboard.ts';

afterEach(() => vi.restoreAllMocks());

/** Writing needs a click and a permission, so only what would be written is tested. */
function captureWrite(): Promise<Blob | undefined> {
  return new Promise((resolve) => {
    vi.spyOn(navigator.clipboard, 'write').mockImplementation(async ([item]) => {
      resolve(await item?.getType('image/png'));
    });
  });
}

test('copyImage copies an image of another type as a PNG of the same size', async () => {
  const canvas = new OffscreenCanvas(7, 5);
  canvas.getContext('2d')?.fillRect(0, 0, 7, 5);
  const webp = await canvas.convertToBlob({ type: 'image/webp' });
  expect(webp.type).toBe('image/webp');
  const copied = captureWrite();
  expect(canCopyImage()).toBe(true);
  await copyImage(URL.createObjectURL(webp));
  const png = await copied;
  expect(png?.type).toBe('image/png');
  const { width, height } = await createImageBitmap(png as Blob);
  expect([width, height]).toEqual([7, 5]);
});

test('copyImage rejects if the image cannot be fetched', async () => {
  void captureWrite();
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('', { status: 404 }));
  await expect(copyImage('https://a.example/x.png')).rejects.toThrow('Failed to fetch image: 404');
});
