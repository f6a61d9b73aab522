import { afterEach, expect, test, vi } from 'vitest';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { galleryItemFile, galleryThumbnailUrl } from './device-gallery.ts';
import { downloadLocationText, downloadUrl, saveBytesToDevice } from './save-to-device.ts';
import { canShareFiles } from './can-share.ts';
import { shareFileFromUrl } from './share.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const JPEG = new Uint8Array([0xff, 0xd8, 0xff, 0xe0]);
const serve = (status = 200, type = 'application/octet-stream') =>
  vi.stubGlobal('fetch', async () => new Response(JPEG, { status, headers: { 'content-type': type } }));

/** Returns the names of the saved files. */
function watchDownloads(): string[] {
  const names: string[] = [];
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function save(this: HTMLAnchorElement) {
    names.push(this.download);
  });
  return names;
}

test.each([
  ['https://a.example/cat%20photo', 'image/png', 'cat photo.png'],
  ['https://a.example/cat%20photo', undefined, 'cat photo'],
  ['https://a.example/', 'image/png', 'download.png'],
  ['https://a.example/b.webm?x=1', 'video/webm', 'b.webm'],
])('downloadUrl saves %s of type %s as %s', async (url, mime, name) => {
  serve();
  const names = watchDownloads();
  expect(await downloadUrl(url, { mime })).toEqual({ status: 'downloaded', location: undefined });
  expect(names).toEqual([name]);
});

test('downloadUrl opens a URL that can’t be fetched in a new tab, but rejects for a blob URL', async () => {
  serve(404);
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  expect(await downloadUrl('https://a.example/x.png')).toEqual({ status: 'opened' });
  expect(open).toHaveBeenCalledWith('https://a.example/x.png', '_blank', 'noopener,noreferrer');
  await expect(downloadUrl('blob:https://a.example/1')).rejects.toThrow('404');
});

test('a phone saves files in its gallery or documents, without path separators in the name', async () => {
  const saveToDevice = vi.fn<(file: object) => object>(() => ({ location: 'Pictures' }));
  const writeFile = vi.fn<(file: object) => object>(() => ({ uri: 'file:///x' }));
  const android = installPhoneShell('android', { MediaGallery: { saveToDevice } });
  expect(downloadLocationText(await saveBytesToDevice('../a.jpg', JPEG, 'image/jpeg'))).toContain('Pictures');
  expect(saveToDevice).toHaveBeenCalledWith({ filename: '_a.jpg', data: '/9j/4A==', mime: 'image/jpeg' });
  android.remove();
  const iphone = installPhoneShell('ios', { Filesystem: { writeFile } });
  expect(await saveBytesToDevice('../a.jpg', JPEG, 'image/jpeg')).toContain('Files');
  expect(writeFile).toHaveBeenCalledWith(expect.objectContaining({ path: '_a.jpg', directory: 'DOCUMENTS' }));
  iphone.remove();
});

test.each([
  ['taken', undefined, true],
  ['closed', new DOMException('', 'AbortError'), true],
  ['refused', new DOMException('', 'NotAllowedError'), false],
])('shareFileFromUrl for a share sheet that was %s', async (_, error, wasShown) => {
  serve();
  const share = vi.fn<(data: ShareData) => Promise<void>>(() => (error ? Promise.reject(error) : Promise.resolve()));
  vi.stubGlobal('navigator', { share, canShare: () => true });
  expect(canShareFiles()).toBe(true);
  expect(await shareFileFromUrl('blob:x', { nameHint: 'https://a.example/roof' })).toBe(wasShown);
  const [file] = share.mock.calls[0]?.[0].files ?? [];
  expect([file?.name, file?.type]).toEqual(['roof.jpg', 'image/jpeg']);
});

test('a phone shares a file through its cache, and a closed share sheet is no error', async () => {
  serve();
  const share = vi.fn<(content: object) => never>(() => {
    throw new Error('closed');
  });
  const phone = installPhoneShell('ios', {
    Share: { share },
    Filesystem: { writeFile: () => ({ uri: 'file:///roof' }) },
  });
  expect(await shareFileFromUrl('blob:x')).toBe(true);
  expect(share).toHaveBeenCalledWith(expect.objectContaining({ files: ['file:///roof'] }));
  phone.remove();
});

test('galleryThumbnailUrl requests each thumbnail once, and again after a failure or a change', async () => {
  const thumbnail = vi.fn<(item: { id: string }) => object>(() => ({ path: '/t' }));
  thumbnail.mockImplementationOnce(() => {
    throw new Error('busy');
  });
  const phone = installPhoneShell('android', { MediaGallery: { thumbnail } });
  const item = { id: '7', uri: '/7', size: 0, video: true, duration: 0, modified: 5 };
  await expect(galleryThumbnailUrl(item)).rejects.toThrow('busy');
  expect([await galleryThumbnailUrl(item), await galleryThumbnailUrl(item)]).toEqual(['/t', '/t']);
  await galleryThumbnailUrl({ ...item, modified: 6 });
  expect(thumbnail).toHaveBeenCalledTimes(3);
  serve(200, 'video/quicktime');
  expect(await galleryItemFile(item)).toMatchObject({
    name: 'video-7.mov',
    type: 'video/quicktime',
    lastModified: 5000,
  });
  phone.remove();
});
