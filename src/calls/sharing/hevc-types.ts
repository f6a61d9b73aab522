// Controls a screen share that the desktop shell encodes itself and publishes as a second participant.
import type { HevcCapability, HevcScreenShareStatus } from '#src/core/desktop/types.ts';
import type { MediaIdentity } from '../types.ts';
import type { ScreenShareQuality } from './quality.ts';

export interface HevcScreenShareControl {
  /** `undefined` until the shell has answered. */
  readonly capability: HevcCapability | undefined;
  readonly status: HevcScreenShareStatus;
  readonly active: boolean;
  readonly previewTrack: MediaStreamTrack | undefined;
  readonly publisherIdentity: MediaIdentity | undefined;
  readonly start: (stream: MediaStream, quality: ScreenShareQuality) => Promise<void>;
  readonly stop: () => Promise<void>;
}
