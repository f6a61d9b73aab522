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
  ['a picture', { content: 'https://a.example/CAT.PNG?w=1' }, 'Sent an image'],
  ['an animation', { content: 'https://a.example/cat.gif' }, 'Sent a GIF'],
  ['a mini-app', { content: 'https://a.example/chess.xdc' }, 'Sent a game'],
  ['a recording by its type', { imetaMime: 'audio/ogg' }, 'Sent a voice message'],
  ['text beside a picture', { content: 'look https://a.example/cat.png#top here' }, 'look here'],
  [
    'an extension inside a host name',
    { content: 'see https://my.webapp.example/page now' },
    'see https://my.webapp.example/page now',
  ],
  ['a link to a page', { content: 'https://my.webapp.example/' }, 'https://my.webapp.example/'],
  ['a file without an extension', { kind: 15, content: 'https://a.example/ab12' }, 'Sent a file'],
  ['a file of a known type', { kind: 15, content: 'https://a.example/ab12', imetaMime: 'image/png' }, 'Sent an image'],
  ['a document', { imetaMime: 'application/pdf' }, 'Sent a file'],
  ['nothing', {}, 'Sent a message'],
  ['nothing in private', { plane: 'dm' }, 'Sent you a direct message'],
  ['a mention', { content: 'hi', mention: true }, '@you hi'],
  ['a private message', { plane: 'dm', content: 'hi', mention: true }, 'hi'],
  ['an answer in a thread', { content: 'yes', threadReply: true, mention: true }, '@you Replied in thread: yes'],
  ['a picture in a thread', { content: 'https://a.example/cat.png', threadReply: true }, 'Sent an image'],
  ['an empty answer in a thread', { threadReply: true }, 'Replied in thread'],
  ['a like', { reaction: true, mention: true, content: '+' }, 'Reacted 👍 to your message'],
  ['a dislike', { reaction: true, content: '-' }, 'Reacted 👎 to your message'],
  ['an own emoji', { reaction: true, content: ':party:' }, 'Reacted party to your message'],
  ['140 characters', { content: 'x'.repeat(140) }, 'x'.repeat(140)],
  ['141 characters', { content: 'x'.repeat(141) }, `${'x'.repeat(139)}…`],
  ['lines that could pass for another person’s', { content: 'hi\nBob: bye' }, 'hi Bob: bye'],
  ['an emoji at the cut', { content: `${'x'.repeat(138)}🎉🎉` }, `${'x'.repeat(138)}…`],
])('words %s', (_, part, body) => expect(notificationBody(message(part))).toBe(body));

test('names the people whom a text mentions, where they are known', () => {
  const names = new Map([[ANA, 'Ana']]);
  expect(notificationPreviewText(`hi ${ANA_NPUB}!`, names)).toBe('hi @Ana!');
  expect(notificationPreviewText(`hi${ANA_NPUB} nostr:npub1qqqq`, names)).toBe(`hi${ANA_NPUB} nostr:npub1qqqq`);
  expect(extractNostrMentions(`(${ANA_NPUB.toUpperCase()} ${ANA_NPUB}`)).toEqual([ANA]);
});

test('a room without a name is a chat, and says who wrote', () => {
  expect(buildNotification(message({ content: 'hi', authorAvatar: 'https://a.example/bea.png' }), [])).toEqual({
    title: 'Chat',
    body: 'Bea: hi',
    icon: 'https://a.example/bea.png',
    badge: '/badge-96.png',
  });
});
