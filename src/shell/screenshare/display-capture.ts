// The browser's way to capture a screen, with what this program adds to it.
import { withLinuxShareAudio } from './linux-share-audio.ts';
import { withOwnAudioPolicy } from './own-audio-policy.ts';

let isPrepared = false;

/** Before the first screen is shared, once a page: the media client asks the browser by itself. */
export function prepareDisplayCapture(): void {
  const devices = globalThis.navigator?.mediaDevices;
  if (isPrepared || typeof devices?.getDisplayMedia !== 'function') return;
  isPrepared = true;
  devices.getDisplayMedia = withOwnAudioPolicy(withLinuxShareAudio(devices.getDisplayMedia.bind(devices)));
}
