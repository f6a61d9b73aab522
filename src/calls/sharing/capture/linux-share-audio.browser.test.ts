import { afterEach, expect, test, vi } from 'vitest';
import type { DesktopShellBridge } from '#src/core/desktop/types.ts';
import { skipNextLinuxShareAudio, startLinuxShareAudio, withLinuxShareAudio } from './linux-share-audio.ts';
import { SHARE_AUDIO_DEVICE } from './share-devices.ts';

const log: string[] = [];
const shell: DesktopShellBridge = {
  startLinuxShareAudio: async ({ mode }) => log.push(`start ${mode}`) > 0,
  unmuteLinuxShareAudio: async () => void log.push('unmute'),
  stopLinuxShareAudio: async () => void log.push('stop'),
};

/** The shell's virtual microphone is found at the third attempt, or never. */
function installShell(hasMicrophone = true): void {
  vi.stubGlobal('sarvikDesktop', shell);
  const device = { kind: 'audioinput', label: SHARE_AUDIO_DEVICE, deviceId: 'virtual' } as MediaDeviceInfo;
  let polls = 0;
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockImplementation(async () =>
    hasMicrophone && ++polls > 2 ? [device] : [],
  );
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(
    async () => new AudioContext().createMediaStreamDestination().stream,
  );
}

const screen = async () => document.createElement('canvas').captureStream();
const share = () => withLinuxShareAudio(screen)({ audio: true, video: true });

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  log.length = 0;
});

test('the selected audio is added to the shared screen, and stops with it', async () => {
  installShell();
  await startLinuxShareAudio({ mode: 'system' });
  const stream = await share();
  const [sound] = stream.getAudioTracks();
  const [picture] = stream.getVideoTracks();
  expect(log).toEqual(['start system', 'unmute']);
  picture?.stop();
  picture?.stop();
  expect([sound?.readyState, log.splice(2)]).toEqual(['ended', ['stop']]);
});

test('the end of an earlier screen share does not stop newer audio', async () => {
  installShell();
  await startLinuxShareAudio({ mode: 'system' });
  const former = await share();
  await startLinuxShareAudio({ mode: 'system' });
  for (const track of former.getTracks()) track.stop();
  expect(log).not.toContain('stop');
});

test.each<[string, () => void, boolean]>([
  ['the user has skipped it', skipNextLinuxShareAudio, true],
  ['the virtual microphone does not appear', () => {}, false],
])('a screen is shared without audio if %s', async (_, choose, hasMicrophone) => {
  installShell(hasMicrophone);
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await startLinuxShareAudio({ mode: 'system' });
  choose();
  const stream = await share();
  expect(stream.getAudioTracks()).toEqual([]);
  expect(log).toEqual(['start system', 'stop']);
  expect(warn).toHaveBeenCalledTimes(hasMicrophone ? 0 : 1);
});
