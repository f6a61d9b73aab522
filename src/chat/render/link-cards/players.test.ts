import { expect, test } from 'vitest';
import { parsePlayerLink } from './players.ts';

const film = (start?: number) => ({ type: 'youtube', videoId: 'dQw4w9WgXcQ', ...(start && { start }) });

test.each([
  ['https://www.youtube.com/watch?v=dQw4w9WgXcQ&t=1h2m3s', film(3723)],
  ['https://m.youtube.com/shorts/dQw4w9WgXcQ?start=0', film()],
  ['https://youtu.be/dQw4w9WgXcQ#t=2m', film(120)],
  ['https://youtu.be/dQw4w9WgXcQ?t=1:30', film()],
  ['https://youtu.be/..%2Fredirect', undefined],
  ['https://youtube.com.evil.example/watch?v=dQw4w9WgXcQ', undefined],
  [
    'https://open.spotify.com/track/4uLU6h',
    { type: 'spotify', frame: 'https://open.spotify.com/embed/track/4uLU6h', isTrack: true },
  ],
  ['https://open.spotify.com/user/somebody', undefined],
  ['https://streamable.com/e/moo12', { type: 'streamable', frame: 'https://streamable.com/e/moo12' }],
  ['https://odysee.com/@roof:1/mast:2?t=9', { type: 'odysee', frame: 'https://odysee.com/$/embed/@roof:1/mast:2?t=9' }],
  ['https://odysee.com/@roof:1', undefined],
  ['https://mobile.twitter.com/roof/status/123?s=20', { type: 'tweet', id: '123' }],
  ['https://www.instagram.com/roof/reel/Ab_1-c/', { type: 'instagram', id: 'Ab_1-c' }],
  ['https://giphy.com/gifs/wind-roof-a1B2', { type: 'gif', src: 'https://media.giphy.com/media/a1B2/giphy.mp4' }],
  ['https://tenor.com/en-GB/view/wind-123', { type: 'gif-page' }],
  [
    'https://films.example/w/9c9de5e8-0a1e-484a-b099-e80766180a6d',
    { type: 'video-api', api: 'https://films.example/api/v1/videos/9c9de5e8-0a1e-484a-b099-e80766180a6d' },
  ],
  ['https://192.168.1.7/w/9c9de5e8-0a1e-484a-b099-e80766180a6d', undefined],
])('parsePlayerLink reads %s', (url, link) => expect(parsePlayerLink(url)).toEqual(link));
