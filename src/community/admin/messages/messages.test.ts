import { expect, test } from 'vitest';
import { imageAttachmentsWithDims, messageAttachments } from './message-attachments.ts';

const imeta = (url: string, ...more: string[]) => ['imeta', `url ${url}`, ...more];

test.each<[string, string, string[][], string[]]>([
  ['what the tags name', 'https://a.example/x.png', [imeta('https://b.example/y')], ['https://b.example/y']],
  [
    'links without tags',
    'see https://a.example/x.PNG?w=1 and https://a.example/page',
    [],
    ['https://a.example/x.PNG?w=1'],
  ],
  ['nothing from the own network', 'http://192.168.1.1/x.png', [imeta('http://localhost/y.png')], []],
  [
    'links where the tags name only private files',
    'https://a.example/x.pdf',
    [imeta('http://nas.lan/y')],
    ['https://a.example/x.pdf'],
  ],
])('a message has %s', (_, content, tags, urls) => {
  expect(messageAttachments(content, tags).map(({ url }) => url)).toEqual(urls);
});

test.each([
  ['https://a.example/x', 'm image/png', 1],
  ['https://a.example/x', 'm image/svg+xml', 0],
  ['https://a.example/x.png', 'm video/mp4', 0],
  ['https://a.example/x.JPG', 'dim 1x1', 1],
  ['https://a.example/x.SVG', 'dim 1x1', 0],
])('%s with "%s" gives %i pictures', (url, field, count) => {
  expect(imageAttachmentsWithDims({ content: '', tags: [imeta(url, field)] })).toHaveLength(count);
});
