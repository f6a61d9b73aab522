// What display captures are called, and the devices that carry their sound.
export type DisplayCapture = (request?: DisplayMediaStreamOptions) => Promise<MediaStream>;

/** Under this name the desktop shell's virtual microphone stands among the devices. */
export const SHARE_AUDIO_DEVICE = 'OSTREL shared audio';
/** All that the computer plays. */
export const LOOPBACK = 'loopback';
/** The same but for what the browser plays. */
export const LOOPBACK_WITHOUT_BROWSER = 'loopbackWithoutChrome';
