import { expect, test } from 'vitest';
import { imageAttachmentsWithDims, messageAttachments } from './message-attachments.ts';

const imeta = (url: string, ...more: string[]) => ['imeta', `url ${url}`, ...more];

test.each<[string, string, string[][], string[]]>([
  ['the URL in an imeta tag', 'https://a.example/x.png', [imeta('https://b.example/y')], ['https://b.example/y']],
  [
    'an image link without an imeta tag',
    'see https://a.example/x.PNG?w=1 and https://a.example/page',
    [],
    ['https://a.example/x.PNG?w=1'],
  ],
  ['nothing from a local network', 'http://192.168.1.1/x.png', [imeta('http://localhost/y.png')], []],
  [
    'a link if the tags contain only local files',
    'https://a.example/x.pdf',
    [imeta('http://nas.lan/y')],
    ['https://a.example/x.pdf'],
  ],
])('messageAttachments returns %s', (_, content, tags, urls) => {
  expect(messageAttachments(content, tags).map(({ url }) => url)).toEqual(urls);
});

test.each([
  ['https://a.example/x', 'm image/png', 1],
  ['https://a.example/x', 'm image/svg+xml', 0],
  ['https://a.example/x.png', 'm video/mp4', 0],
  ['https://a.example/x.JPG', 'dim 1x1', 1],
  ['https://a.example/x.SVG', 'dim 1x1', 0],
])('imageAttachments for %s with "%s" returns %i images', (url, field, count) => {
  expect(imageAttachmentsWithDims({ content: '', tags: [imeta(url, field)] })).toHaveLength(count);
});
