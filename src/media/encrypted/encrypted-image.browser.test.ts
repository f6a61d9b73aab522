import { afterEach, expect, test, vi } from 'vitest';
import { encryptedImageThumbnail, makeImageThumbnail } from './image-thumbnail.ts';
import { openEncryptedImage, uploadEncryptedImage } from './encrypted-image.ts';

afterEach(() => vi.unstubAllGlobals());

async function paint(width: number, height: number, isNoisy: boolean, type = 'image/png'): Promise<File> {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d')!;
  const pixels = context.createImageData(width, height);
  for (let at = 0; at < pixels.data.length; at++) {
    pixels.data[at] = at % 4 === 3 ? 255 : isNoisy ? (at * 7919) % 251 : 90;
  }
  context.putImageData(pixels, 0, 0);
  return new File([await canvas.convertToBlob({ type })], 'icon.png', { type });
}

test('an image is uploaded encrypted, and openEncryptedImage rejects other contents', async () => {
  const stored = new Map<string, Blob>();
  const upload = async (file: File) => {
    stored.set('https://b.example/icon', file);
    return [['url', 'https://b.example/icon']] as [string, string][];
  };
  const image = await uploadEncryptedImage(await paint(40, 30, false), { upload, preflight: async () => undefined });
  const kept = new Uint8Array(await stored.get(image.url)!.arrayBuffer());
  expect(String.fromCharCode(...kept.subarray(1, 4))).not.toBe('PNG');

  vi.stubGlobal('fetch', async (url: string) => new Response(stored.get(url) ?? 'something else'));
  expect(await openEncryptedImage(image)).toMatchObject({ mime: 'image/png' });
  await expect(openEncryptedImage({ ...image, url: 'https://a.example/icon' })).rejects.toThrow();
  await expect(openEncryptedImage({ ...image, hash: 'ab'.repeat(32) })).rejects.toThrow('does not match');
  expect(await encryptedImageThumbnail(image)).toMatch(/^data:image\/png;base64,/);
});

test.each<[string, () => Promise<Blob>, string | undefined]>([
  ['a plain image', () => paint(600, 300, false), 'data:image/png'],
  ['an image with many colours', () => paint(2_000, 1_000, true), 'data:image/jpeg'],
  ['an SVG', async () => new Blob(['<svg/>'], { type: 'image/svg+xml' }), undefined],
  ['a file that is no image', async () => new Blob(['text'], { type: 'image/png' }), undefined],
])('makeImageThumbnail for %s', async (_, picture, type) => {
  const thumbnail = await makeImageThumbnail(await picture());
  expect(thumbnail?.split(';')[0]).toBe(type);
  expect(thumbnail?.length ?? 0).toBeLessThanOrEqual(49_152);
});
