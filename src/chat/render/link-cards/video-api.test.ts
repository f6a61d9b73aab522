import { expect, test } from 'vitest';
import { tenorVideoUrl } from './gif-links.ts';
import { pickVideoFile } from './video-api.ts';

const file = (lines: number, more = {}) => ({
  fileUrl: `https://films.example/${lines}.mp4`,
  resolution: { id: lines },
  ...more,
});

test.each([
  ['the best resolution up to 720p', { files: [file(480), file(1080), file(720)] }, '720'],
  ['the lowest resolution if all are higher', { streamingPlaylists: [{ files: [file(1440), file(1080)] }] }, '1080'],
  ['a file with a video track', { files: [file(720, { hasVideo: false }), file(480)] }, '480'],
])('pickVideoFile picks %s', (_, answer, lines) =>
  expect(pickVideoFile(answer)?.fileUrl).toBe(`https://films.example/${lines}.mp4`),
);

test.each([
  [{ files: [file(720, { fileUrl: 'https://films.example/720.m3u8' })] }],
  [{ files: [file(720, { fileUrl: 'https://192.168.1.7/720.mp4' })] }],
  [{ files: 'none' }],
  [null],
])('pickVideoFile(%j) returns undefined', (answer) => expect(pickVideoFile(answer)).toBeUndefined());

test.each([
  'https://media1.tenor.com/m/abcdefghijklAAAC/wind.gif',
  'https://proxy.example/https%3A%2F%2Fc.tenor.com%2FabcdefghijklAAAC%2Fwind.png',
])('tenorVideoUrl returns the video of %s', (picture) =>
  expect(tenorVideoUrl(picture)).toBe('https://media.tenor.com/abcdefghijklAAPo/wind.mp4'),
);
