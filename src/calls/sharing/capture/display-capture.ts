// Adds the app's own behaviour to the browser's screen capture.
import { withLinuxShareAudio } from './linux-share-audio.ts';
import { withOwnAudioPolicy } from './own-audio-policy.ts';

let isPrepared = false;

/**
 * Patches the browser's API once per page, before the first screen is shared, because the media client calls that API
 * directly.
 */
export function prepareDisplayCapture(): void {
  const devices = globalThis.navigator?.mediaDevices;
  if (isPrepared || typeof devices?.getDisplayMedia !== 'function') return;
  isPrepared = true;
  devices.getDisplayMedia = withOwnAudioPolicy(withLinuxShareAudio(devices.getDisplayMedia.bind(devices)));
}
