// Types and device names for screen capture with sound.
export type DisplayCapture = (request?: DisplayMediaStreamOptions) => Promise<MediaStream>;

/** The name of the desktop shell's virtual microphone in the list of devices. */
export const SHARE_AUDIO_DEVICE = 'OSTREL shared audio';
/** Everything that the computer plays. */
export const LOOPBACK = 'loopback';
/** The same without the sound of the browser. */
export const LOOPBACK_WITHOUT_BROWSER = 'loopbackWithoutChrome';
