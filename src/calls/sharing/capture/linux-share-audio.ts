// On Linux the desktop shell plays the sound of selected apps into a virtual microphone, whose track is added to the
// captured screen.
import { sleep } from '#src/core/clock.ts';
import { askDesktop, getDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import type { LinuxShareAudioSelection, LinuxShareAudioSources } from '#src/core/desktop/types.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { type DisplayCapture, SHARE_AUDIO_DEVICE } from './share-devices.ts';

const APP_AUDIO_FAILED = messageDescriptor({
  id: 'desktop.appAudioFailed',
  defaultMessage: 'Application audio could not be loaded.',
});

/** The microphone appears with a delay after the shell was asked for it. */
const DEVICE_TRIES = 20;
const DEVICE_POLL_MS = 50;

/** The most recently started sound session. */
let session: number | undefined;
let sessionCount = 0;
let isNextSilent = false;

export async function getLinuxShareAudioSources(): Promise<LinuxShareAudioSources> {
  const none = { supported: false, reason: null, sources: [] };
  if (!getDesktopShell()?.getLinuxShareAudioSources) return none;
  return (await askDesktop('getLinuxShareAudioSources', [])) ?? { ...none, reason: translate(APP_AUDIO_FAILED) };
}

export async function startLinuxShareAudio(selection: LinuxShareAudioSelection): Promise<boolean> {
  if (!getDesktopShell()?.startLinuxShareAudio) return false;
  const hasStarted = await askDesktop('startLinuxShareAudio', [selection]);
  if (hasStarted !== null) isNextSilent = false;
  session = hasStarted ? ++sessionCount : undefined;
  return hasStarted === true;
}

/** A session that another one has replaced has already ended. */
async function stopLinuxShareAudio(which = session): Promise<void> {
  if (which !== session) return;
  session = undefined;
  await askDesktop('stopLinuxShareAudio', []);
}

/** The next captured screen won't include this sound. */
export function skipNextLinuxShareAudio(): void {
  isNextSilent = true;
}

export function withLinuxShareAudio(capture: DisplayCapture): DisplayCapture {
  const shell = getDesktopShell();
  if (!shell?.startLinuxShareAudio || !shell.unmuteLinuxShareAudio || !shell.stopLinuxShareAudio) return capture;
  return async (request) => {
    const before = session;
    let stream: MediaStream;
    try {
      stream = await capture(request);
    } catch (error) {
      if (session !== before) await stopLinuxShareAudio();
      throw error;
    }
    const isSilent = isNextSilent;
    isNextSilent = false;
    if (isSilent) await stopLinuxShareAudio();
    else if (session !== undefined) await joinSound(stream, session, request);
    return stream;
  };
}

/** If this fails, the screen is shared without sound. */
async function joinSound(stream: MediaStream, ofSession: number, request?: DisplayMediaStreamOptions): Promise<void> {
  if (!request?.audio || stream.getAudioTracks().length > 0) return stopLinuxShareAudio(ofSession);
  let track: MediaStreamTrack | undefined;
  try {
    track = await openShareAudioDevice();
    stream.addTrack(track);
    await getDesktopShell()?.unmuteLinuxShareAudio?.();
    endTogether(stream, track, ofSession);
  } catch (error) {
    console.warn('[screen-share] failed to attach Linux application audio', error);
    track?.stop();
    if (track) stream.removeTrack(track);
    await stopLinuxShareAudio(ofSession);
  }
}

async function openShareAudioDevice(): Promise<MediaStreamTrack> {
  const device = await findShareAudioDevice();
  if (!device) throw new Error('venmic virtual microphone did not appear');
  const sound = await navigator.mediaDevices.getUserMedia({
    audio: {
      deviceId: { exact: device.deviceId },
      autoGainControl: false,
      echoCancellation: false,
      noiseSuppression: false,
      channelCount: 2,
      sampleRate: 48_000,
    },
  });
  const [track] = sound.getAudioTracks();
  if (!track) throw new Error('venmic returned no audio track');
  return track;
}

async function findShareAudioDevice(): Promise<MediaDeviceInfo | undefined> {
  for (let tries = 0; tries < DEVICE_TRIES; tries++) {
    if (tries > 0) await sleep(DEVICE_POLL_MS);
    const devices = await navigator.mediaDevices.enumerateDevices();
    const device = devices.find(({ kind, label }) => kind === 'audioinput' && label === SHARE_AUDIO_DEVICE);
    if (device) return device;
  }
  return undefined;
}

/** Ends the sound together with the video, however that ends. */
function endTogether(stream: MediaStream, sound: MediaStreamTrack, ofSession: number): void {
  const [picture] = stream.getVideoTracks();
  let hasEnded = false;
  const endSound = () => {
    if (hasEnded) return;
    hasEnded = true;
    sound.stop();
    void stopLinuxShareAudio(ofSession);
  };
  sound.addEventListener('ended', () => void stopLinuxShareAudio(ofSession), { once: true });
  if (!picture) return;
  picture.addEventListener('ended', endSound, { once: true });
  const stopPicture = picture.stop.bind(picture);
  picture.stop = () => {
    endSound();
    stopPicture();
  };
  if (picture.readyState === 'ended') endSound();
}
