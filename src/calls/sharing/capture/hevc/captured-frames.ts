// Reads the frames of a captured screen as pixels.
import type { Release } from '#src/core/contracts/release.ts';
import { hevcError } from './hevc-texts.ts';
import { waitOnce } from './wait-once.ts';

const FIRST_FRAME_WAIT_MS = 15_000;

export interface CapturedFrames {
  readonly first: (signal: AbortSignal) => Promise<void>;
  readonly isReady: () => boolean;
  /** The newest frame as RGBA with four bytes per pixel. Returns the same buffer each time. */
  readonly read: () => Promise<ArrayBuffer>;
  readonly close: Release;
}

export function openCapturedFrames(track: MediaStreamTrack, width: number, height: number): CapturedFrames {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d', { alpha: false, desynchronized: true });
  if (!context) throw hevcError('noCanvas');
  const video = hiddenVideo(track);
  const buffer = new ArrayBuffer(width * height * 4);
  const isReady = () =>
    video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && video.videoWidth > 0 && video.videoHeight > 0;
  return {
    isReady,
    first: (signal) => waitForFirstFrame(video, track, isReady, signal),
    async read() {
      drawWhole(context, video);
      const frame = new VideoFrame(canvas, { timestamp: 0 });
      try {
        await frame.copyTo(buffer, { format: 'RGBA' });
      } finally {
        frame.close();
      }
      return buffer;
    },
    close() {
      video.srcObject = null;
      video.remove();
    },
  };
}

/** Browsers only decode videos that are in the document and visible. */
function hiddenVideo(track: MediaStreamTrack): HTMLVideoElement {
  const video = document.createElement('video');
  video.muted = true;
  video.autoplay = true;
  video.playsInline = true;
  video.disablePictureInPicture = true;
  video.ariaHidden = 'true';
  video.style.cssText =
    'position:fixed;top:0;left:0;width:2px;height:2px;opacity:0.001;pointer-events:none;z-index:2147483647';
  video.srcObject = new MediaStream([track]);
  document.body.append(video);
  return video;
}

/** Preserves the aspect ratio; the remaining area stays black. */
function drawWhole(context: OffscreenCanvasRenderingContext2D, video: HTMLVideoElement): void {
  const { width, height } = context.canvas;
  const scale = Math.min(width / video.videoWidth, height / video.videoHeight);
  const [drawnWidth, drawnHeight] = [video.videoWidth * scale, video.videoHeight * scale];
  context.fillRect(0, 0, width, height);
  context.drawImage(video, (width - drawnWidth) / 2, (height - drawnHeight) / 2, drawnWidth, drawnHeight);
}

function waitForFirstFrame(
  video: HTMLVideoElement,
  track: MediaStreamTrack,
  isReady: () => boolean,
  signal: AbortSignal,
): Promise<void> {
  const timeout = () => hevcError('noFrame', { details: describeWait(video, track) });
  return waitOnce<void>(
    { withinMs: FIRST_FRAME_WAIT_MS, timeout, signal },
    ({ fail }) => fail(hevcError('cancelled')),
    ({ done, fail, settled }) => {
      const sourceEnded = () => fail(hevcError('sourceEnded'));
      if (track.readyState !== 'live') return sourceEnded();
      if (isReady()) return done();
      const checkReady = () => isReady() && done();
      for (const event of ['loadeddata', 'canplay', 'playing', 'resize']) {
        video.addEventListener(event, checkReady, { signal: settled });
      }
      video.requestVideoFrameCallback?.(() => done());
      const refused = () => fail(video.error?.message ? new Error(video.error.message) : hevcError('trackRejected'));
      video.addEventListener('error', refused, { signal: settled });
      track.addEventListener('ended', sourceEnded, { signal: settled });
      video.play().catch(fail);
    },
  );
}

function describeWait(video: HTMLVideoElement, track: MediaStreamTrack): string {
  const { width = '?', height = '?' } = track.getSettings();
  return [
    `track=${track.readyState}`,
    `muted=${track.muted}`,
    `track-size=${width}×${height}`,
    `video=${video.videoWidth}×${video.videoHeight}`,
    `readyState=${video.readyState}`,
  ].join(', ');
}
