import { expect, test } from 'vitest';
import { faviconUrl } from './favicon-url.ts';
import { downloadFileName, formatByteSize, sanitizeFileName } from './file-names.ts';
import { mimeExtension, mimeFromExtension } from './file-types.ts';
import { sniffImageMime } from './sniff-image-mime.ts';
import { modelExtensionOf } from './model-extension.ts';
import { messageMediaKinds } from './message-media-kinds.ts';
import { IMAGE_URL_PATTERN, mediaUrlsIn, VIDEO_URL_PATTERN } from './media-url-patterns.ts';

test.each([
  ['png', 'image/png'],
  ['GLB', 'model/gltf-binary'],
  ['JPG', 'application/octet-stream'],
  ['constructor', 'application/octet-stream'],
])('mimeFromExtension reads %s as %s', (extension, mime) => expect(mimeFromExtension(extension)).toBe(mime));

test('mimeExtension and modelExtensionOf ignore parameters and case', () => {
  expect(mimeExtension(' IMAGE/JPEG; q=1')).toBe('.jpg');
  expect(modelExtensionOf('', 'https://a.example/ship.v2.GLB?x=a.png')).toBe('glb');
  expect(modelExtensionOf('model/x-ply', 'a.glb')).toBe('ply');
});

const bytes = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));
test.each([
  ['\x89PNG\r\n\x1a\n', 'image/png'],
  ['\xff\xd8\xff\xe0', 'image/jpeg'],
  ['GIF89a', 'image/gif'],
  ['RIFF\0\0\0\0WEBP', 'image/webp'],
  ['\0\0\0\x18ftypavis', 'image/avif'],
  ['\0\0\0\x18ftypmif1', 'image/heic'],
  ['\0\0\0\x18ftypmsf1', undefined],
  ['\x89PNG', undefined],
])('sniffImageMime reads bytes that begin with %j as %s', (head, mime) =>
  expect(sniffImageMime(bytes(head))).toBe(mime),
);

test.each([
  [0, ''],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [10_240, '10 KB'],
  [2 ** 30, '1.0 GB'],
  [5000 * 2 ** 40, '5000 TB'],
])('formatByteSize shows %d bytes as %j', (size, text) => expect(formatByteSize(size)).toBe(text));

test.each([
  ['../../etc/passwd', '_.._etc_passwd'],
  ['...', 'download'],
  ['a\u0000b\n.txt', 'ab.txt'],
])('sanitizeFileName turns %j into %s', (name, safe) => expect(sanitizeFileName(name)).toBe(safe));

test.each([
  ['https://a.example/photo%20one', 'image/png', 'photo one.png'],
  ['https://a.example/x/clip.webm?y=1', 'image/png', 'clip.webm'],
  ['https://a.example/..%2F..%2Fevil', '', '_.._evil'],
  ['https://a.example/%E0%A4%A', 'image/gif', 'download.gif'],
  ['no address', 'image/gif', 'download.gif'],
  ['https://a.example/0f.bin', 'video/webm', '0f.webm'],
  ['https://a.example/0f.bin', '', '0f.bin'],
])('downloadFileName of %s with the type %s is %s', (url, mime, name) =>
  expect(downloadFileName(url, mime)).toBe(name),
);

test('faviconUrl fills its template without the fragment of the address', () => {
  expect(faviconUrl('https://a.example:8080/x#key', 'https://icons.example/{hostname}?{port}{+href}{hash}')).toBe(
    'https://icons.example/a.example?8080https://a.example:8080/x',
  );
  expect(faviconUrl('nothing')).toBeUndefined();
});

test('mediaUrlsIn finds media URLs in a text, and stays fast for a hostile one', () => {
  const text = 'see https://a.example/x.PNG?size=2, (http://b.example/page) https://c.example/y.mp4';
  expect(mediaUrlsIn(text).map(({ url, extension }) => [url, extension])).toEqual([
    ['https://a.example/x.PNG?size=2,', 'png'],
    ['https://c.example/y.mp4', 'mp4'],
  ]);
  expect([IMAGE_URL_PATTERN.test(text), VIDEO_URL_PATTERN.test('http://b.example/page')]).toEqual([true, false]);

  // A quadratic search would run into the time limit.
  const hostile = 'http://a'.repeat(60_000);
  expect([IMAGE_URL_PATTERN.test(hostile), mediaUrlsIn(hostile)]).toEqual([false, []]);
});

test.each([
  ['see https://host.example/gallery', [], ['hasUrl']],
  ['https://a.example/x.png', [], ['hasImage', 'hasUrl']],
  ['', [{ url: 'https://a.example/x', mime: 'audio/ogg' }], ['hasAudio', 'hasUrl']],
  ['', [{ url: 'https://a.example/x.mp4' }], ['hasVideo', 'hasUrl']],
  ['nothing', [], []],
])('messageMediaKinds of %j with the attachments %j returns %j', (content, attachments, kinds) => {
  const found = Object.entries(messageMediaKinds(content, attachments));
  expect(found.flatMap(([kind, has]) => (has ? [kind] : []))).toEqual(kinds);
});
