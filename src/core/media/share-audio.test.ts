import { expect, test } from 'vitest';
import { applyShareAudioPolicy, peekDroppedShareAudio, takeDroppedShareAudio } from './share-audio.ts';

const stopped: string[] = [];
const track = (label: string) => ({
  label,
  getSettings: () => ({ displaySurface: 'monitor' }),
  stop: () => stopped.push(label),
});

function capture(...labels: string[]) {
  const tracks = labels.map(track);
  return {
    getAudioTracks: () => [...tracks],
    removeTrack: (gone: (typeof tracks)[number]) => tracks.splice(tracks.indexOf(gone), 1),
  } as unknown as MediaStream;
}

test('audio that may contain the call is removed from a shared screen, and reported once', () => {
  const judge: Parameters<typeof applyShareAudioPolicy>[1] = ({ label }) =>
    label === 'app' ? { publish: true } : { publish: false, reason: 'unconfirmed' };
  const stream = capture('whole system', 'app');
  applyShareAudioPolicy(stream, judge);
  expect(stream.getAudioTracks().map(({ label }) => label)).toEqual(['app']);
  expect(stopped).toEqual(['whole system']);
  const drop = { reason: 'unconfirmed', displaySurface: 'monitor' };
  expect([peekDroppedShareAudio(), takeDroppedShareAudio(), takeDroppedShareAudio()]).toEqual([drop, drop, undefined]);

  applyShareAudioPolicy(capture('whole system'), judge);
  applyShareAudioPolicy(capture('app'), judge);
  expect(takeDroppedShareAudio()).toBeUndefined();
});
