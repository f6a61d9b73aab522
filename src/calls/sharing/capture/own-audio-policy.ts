// The sound of a shared screen must not include the call, because participants would hear themselves.
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { applyShareAudioPolicy, type ShareAudioDrop } from '#src/core/media/share-audio.ts';
import { type DisplayCapture, LOOPBACK, LOOPBACK_WITHOUT_BROWSER, SHARE_AUDIO_DEVICE } from './share-devices.ts';

/** How the call's sound was excluded. */
export type ShareAudioBasis =
  | 'restrictOwnAudio'
  | 'callPlayoutCancelled'
  | 'processExcludedLoopback'
  | 'venmic'
  | 'tabScoped';

export type ShareAudioDecision =
  | { readonly publish: true; readonly basis: ShareAudioBasis }
  | { readonly publish: false; readonly reason: ShareAudioDrop['reason'] };

interface CapturedSound {
  readonly settings: MediaTrackSettings & { readonly restrictOwnAudio?: boolean };
  readonly label: string;
}

export function classifyShareAudio({ settings, label }: CapturedSound): ShareAudioDecision {
  const publish = (basis: ShareAudioBasis): ShareAudioDecision => ({ publish: true, basis });
  if (settings.restrictOwnAudio === true) return publish('restrictOwnAudio');
  if (settings.echoCancellation === true) return publish('callPlayoutCancelled');
  if (settings.deviceId === LOOPBACK_WITHOUT_BROWSER) return publish('processExcludedLoopback');
  if (settings.deviceId === LOOPBACK) return { publish: false, reason: 'unrestrictedLoopback' };
  if (label === SHARE_AUDIO_DEVICE) return publish('venmic');
  if (settings.displaySurface === 'browser') return publish('tabScoped');
  return { publish: false, reason: 'unconfirmed' };
}

/** Asks the browser to exclude the app's own sound, and drops the audio track if the browser doesn't confirm it. */
export const withOwnAudioPolicy =
  (capture: DisplayCapture, cancelCallPlayout = !isDesktopShell()): DisplayCapture =>
  async (request) => {
    const stream = await capture(request?.audio ? withoutOwnAudio(request, cancelCallPlayout) : request);
    applyShareAudioPolicy(stream, classifyShareAudio);
    return stream;
  };

const withoutOwnAudio = (request: DisplayMediaStreamOptions, cancelCallPlayout: boolean): DisplayMediaStreamOptions => {
  const audio = {
    restrictOwnAudio: true,
    ...(cancelCallPlayout && { echoCancellation: true }),
    ...(typeof request.audio === 'object' && request.audio),
  };
  // Chromium supports two options that the types don't include.
  return {
    windowAudio: 'window',
    selfBrowserSurface: 'exclude',
    ...definedFields(request),
    audio,
  } as DisplayMediaStreamOptions;
};

/** Removes undefined options, which the media client includes. */
const definedFields = (request: object): object =>
  Object.fromEntries(Object.entries(request).filter(([, value]) => value !== undefined));
