import { expect, test } from 'vitest';
import { npubEncode } from 'nostr-tools/nip19';
import {
  buildNotification,
  extractNostrMentions,
  notificationBody,
  notificationPreviewText,
} from './notification-text.ts';
import type { NotificationMessageData } from './notification-text.ts';

const ANA = 'a'.repeat(64);
const ANA_NPUB = `nostr:${npubEncode(ANA)}`;

const message = (part: Partial<NotificationMessageData>): NotificationMessageData => ({
  plane: 't2',
  kind: 9,
  content: '',
  authorName: 'Bea',
  mention: false,
  reaction: false,
  threadReply: false,
  ...part,
});

test.each<[what: string, part: Partial<NotificationMessageData>, body: string]>([
  ['an image', { content: 'https://a.example/CAT.PNG?w=1' }, 'Sent an image'],
  ['a GIF', { content: 'https://a.example/cat.gif' }, 'Sent a GIF'],
  ['a mini-app', { content: 'https://a.example/chess.xdc' }, 'Sent a game'],
  ['an audio recording without a link', { imetaMime: 'audio/ogg' }, 'Sent a voice message'],
  ['text beside an image', { content: 'look https://a.example/cat.png#top here' }, 'look here'],
  [
    'a link whose host name contains a file extension',
    { content: 'see https://my.webapp.example/page now' },
    'see https://my.webapp.example/page now',
  ],
  ['a link to a page', { content: 'https://my.webapp.example/' }, 'https://my.webapp.example/'],
  ['a file without an extension', { kind: 15, content: 'https://a.example/ab12' }, 'Sent a file'],
  ['a file of a known type', { kind: 15, content: 'https://a.example/ab12', imetaMime: 'image/png' }, 'Sent an image'],
  ['a document', { imetaMime: 'application/pdf' }, 'Sent a file'],
  ['nothing', {}, 'Sent a message'],
  ['an empty direct message', { plane: 'dm' }, 'Sent you a direct message'],
  ['a mention', { content: 'hi', mention: true }, '@you hi'],
  ['a direct message', { plane: 'dm', content: 'hi', mention: true }, 'hi'],
  ['a reply in a thread', { content: 'yes', threadReply: true, mention: true }, '@you Replied in thread: yes'],
  ['an image in a thread', { content: 'https://a.example/cat.png', threadReply: true }, 'Sent an image'],
  ['an empty reply in a thread', { threadReply: true }, 'Replied in thread'],
  ['a like', { reaction: true, mention: true, content: '+' }, 'Reacted 👍 to your message'],
  ['a dislike', { reaction: true, content: '-' }, 'Reacted 👎 to your message'],
  ['a reaction with a custom emoji', { reaction: true, content: ':party:' }, 'Reacted party to your message'],
  ['a text of 140 characters', { content: 'x'.repeat(140) }, 'x'.repeat(140)],
  ['a text of 141 characters', { content: 'x'.repeat(141) }, `${'x'.repeat(139)}…`],
  ['a line that looks like a message by another user', { content: 'hi\nBob: bye' }, 'hi Bob: bye'],
  ['a long text with an emoji at the cut', { content: `${'x'.repeat(138)}🎉🎉` }, `${'x'.repeat(138)}…`],
])('notificationBody describes %s', (_, part, body) => expect(notificationBody(message(part))).toBe(body));

test('notificationPreviewText replaces mentions of known users with their names', () => {
  const names = new Map([[ANA, 'Ana']]);
  expect(notificationPreviewText(`hi ${ANA_NPUB}!`, names)).toBe('hi @Ana!');
  expect(notificationPreviewText(`hi${ANA_NPUB} nostr:npub1qqqq`, names)).toBe(`hi${ANA_NPUB} nostr:npub1qqqq`);
  expect(extractNostrMentions(`(${ANA_NPUB.toUpperCase()} ${ANA_NPUB}`)).toEqual([ANA]);
});

test('a notification for an unnamed channel has the title "Chat" and names the author', () => {
  expect(buildNotification(message({ content: 'hi', authorAvatar: 'https://a.example/bea.png' }), [])).toEqual({
    title: 'Chat',
    body: 'Bea: hi',
    icon: 'https://a.example/bea.png',
    badge: '/badge-96.png',
  });
});
