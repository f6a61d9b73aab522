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
])('parsePlayerLink reads %s', (url, link) => expect(parsePlayerLink(url)).toEqual(link));
