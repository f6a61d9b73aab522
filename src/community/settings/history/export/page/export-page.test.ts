import { expect, test } from 'vitest';
import { npubEncode } from 'nostr-tools/nip19';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { idOf, NOW_MS, personOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import { historyExportFileName } from '../history-export-file.ts';
import type { DataUri, ExportMessage, HistoryExportModel } from '../types.ts';
import { renderHistoryExportHtml } from './render-export-html.ts';
import { renderHistoryExportJson } from './render-export-json.ts';
import { renderHistoryExportText } from './render-export-text.ts';
import { cssSafeUrl, linkifyEscaped } from './safe-text.ts';

const [ann, bob] = [personOf('ann'), personOf('bob')];
const communityIdHex = 'ab'.repeat(32) as CommunityId;
const empty: HistoryExportModel = {
  communityName: 'Harbour',
  communityIdHex,
  generatedAtMs: NOW_MS,
  profiles: {},
  channels: [],
};

const messageOf = (name: string, more: Partial<ExportMessage> = {}): ExportMessage => ({
  rumorId: idOf(name),
  author: ann,
  ms: NOW_MS,
  kind: 9,
  content: name,
  reactions: [],
  attachments: [],
  ...more,
});
const picture = { url: 'https://a.example/boat', mime: 'image/png', dataUri: 'data:image/png;base64,AAAA' as DataUri };
const full: HistoryExportModel = {
  ...empty,
  profiles: { [ann]: { pubkey: ann, name: 'Ann', picture: picture.dataUri } },
  channels: [
    {
      channelIdHex: idOf('one') as string as ChannelId,
      name: 'crew',
      isPrivate: true,
      messages: [
        messageOf(`two\nlines for nostr:${npubEncode(ann)}, https://a.example/${npubEncode(ann)}`, {
          edited: true,
          replyTo: idOf('root'),
        }),
        messageOf('', {
          author: bob,
          attachments: [picture, { url: 'https://a.example/lost', failed: true }],
          reactions: [
            { emoji: '🦭', count: 2 },
            { emoji: '❤', count: 1 },
          ],
        }),
      ],
    },
    { channelIdHex: idOf('two') as string as ChannelId, name: 'quiet', isPrivate: false, messages: [] },
  ],
};
const joined = (parts: Iterable<string>): string => [...parts].join('');

test('renderHistoryExportText writes one entry per message, with time and author', () => {
  const rule = '='.repeat(56);
  expect(joined(renderHistoryExportText(full))).toBe(`Harbour
Community ${communityIdHex}
Exported 2023-11-14T22:13:20.000Z

${rule}
#crew (private)  2 messages
${rule}
[2023-11-14T22:13:20.000Z] Ann (reply, edited)
    two
    lines for @Ann, https://a.example/${npubEncode(ann)}
[2023-11-14T22:13:20.000Z] ${bob.slice(0, 8)}…${bob.slice(-4)}
    <attachment: https://a.example/boat>
    <attachment (undecryptable): https://a.example/lost>
    🦭 2  ❤ 1

${rule}
#quiet  0 messages
${rule}

`);
});

test.each([
  ['messages', full],
  ['nothing', empty],
])('the JSON export of %s is the model without embedded files', (_, model) => {
  const isFile = (_key: string, value: unknown) =>
    typeof value === 'string' && value.startsWith('data:') ? undefined : value;
  expect(JSON.parse(joined(renderHistoryExportJson(model)))).toEqual(JSON.parse(JSON.stringify(model, isFile)));
});

test('renderHistoryExportHtml shows a note if there are no channels', () => {
  const page = joined(renderHistoryExportHtml(empty));
  expect(page).toMatch(/No channels.*Nothing to show\./s);
});

test.each([
  ['see https://a.example/?a=1&b=2 now', 'see <a href="https://a.example/?a=1&amp;b=2"'],
  ['<https://a.example/x>', '&lt;<a href="https://a.example/x"'],
  ['"https://a.example/"onclick="x"', '&quot;<a href="https://a.example/"'],
  ['javascript:alert(1)\nhttps:', 'javascript:alert(1)<br>https:'],
])('linkifyEscaped links only https URLs in %s', (text, html) => expect(linkifyEscaped(text)).toContain(html));

test.each([
  [`https://a.example/x?")}*{y:z'\\`, /^https:[\w!#$&+,\-./:;=?@[\]~%]+$/],
  ['data:image/svg+xml,<svg/>', /^undefined$/],
  ['http://192.168.1.1/camera', /^undefined$/],
])('cssSafeUrl escapes or rejects %s', (url, pattern) => expect(String(cssSafeUrl(url))).toMatch(pattern));

test.each([
  ['Größe & Ruhm', 'Größe _ Ruhm [abababab] 2023-11-14.html'],
  ['../..', '.._.. [abababab] 2023-11-14.html'],
  ['  ', 'community [abababab] 2023-11-14.html'],
])('historyExportFileName makes a safe file name for "%s"', (communityName, name) =>
  expect(historyExportFileName({ ...empty, communityName })).toBe(name),
);
