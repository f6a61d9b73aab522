import { expect, test } from 'vitest';
import { classifyWatchLink, playableOf, watchItemTitle } from './watch-links.ts';

const VIDEO = 'dQw4w9WgXcQ';
const LIST = 'PL0123456789ab';
const HASH = '0f'.repeat(32);

test.each([
  [` ${VIDEO} `, { kind: 'youtube', videoId: VIDEO }],
  [LIST, { kind: 'youtube', playlistId: LIST }],
  [`https://youtu.be/${VIDEO}?t=90`, { kind: 'youtube', videoId: VIDEO }],
  [
    `https://music.youtube.com/watch?v=${VIDEO}&list=${LIST}&index=3`,
    { kind: 'youtube', videoId: VIDEO, playlistId: LIST },
  ],
  [`https://m.youtube.com/playlist?list=${LIST}`, { kind: 'youtube', playlistId: LIST }],
  ['https://www.youtube.com/watch?v=a/../../b', { kind: 'invalid', fault: 'notAVideo' }],
  [`https://youtube.com.evil.example/watch?v=${VIDEO}`, { kind: 'invalid', fault: 'notAVideo' }],
  [
    'https://Films.example/a/Boat%20trip.MP4?x=1',
    { kind: 'video', url: 'https://films.example/a/Boat%20trip.MP4?x=1' },
  ],
  [`https://media.example/${HASH}.bin`, { kind: 'video', url: `https://media.example/${HASH}.bin` }],
  ['https://films.example/old.avi', { kind: 'invalid', fault: 'notAVideo' }],
  ['ftp://films.example/a.mp4', { kind: 'invalid', fault: 'notAVideo' }],
  ['http://192.168.1.7/a.mp4', { kind: 'invalid', fault: 'localNetwork' }],
  ['https://films.example/live.m3u8', { kind: 'invalid', fault: 'liveStream' }],
])('classifyWatchLink reads %s', (pasted, link) => expect(classifyWatchLink(pasted)).toEqual(link));

test.each([
  [{ id: 'a', url: 'http://10.0.0.1/a.mp4' }, undefined],
  [{ id: 'a', url: VIDEO }, undefined],
  [{ id: 'a', videoId: '"><script>' }, undefined],
  [
    { id: 'a', videoId: '../../x', playlistId: LIST },
    { kind: 'youtube', playlistId: LIST },
  ],
])('playableOf for the queued item %j returns %j', (item, playable) => expect(playableOf(item)).toEqual(playable));

test.each([
  ['https://films.example/a/Boat%20trip.mp4', 'Boat trip.mp4'],
  [`https://media.example/${HASH}.mp4`, 'media.example'],
  ['https://films.example/%ff.mp4', undefined],
])('watchItemTitle of %s is %s', (url, title) => expect(watchItemTitle(url)).toBe(title));
