// Publishes a screen as H.265, which the desktop shell encodes and sends. The page captures the screen and passes its
// frames as raw pixels.
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { getDesktopShell, listenToDesktop } from '#src/core/desktop/desktop-shell.ts';
import type {
  DesktopShellBridge,
  HevcCapability,
  HevcScreenShareOptions,
  HevcScreenShareStatus,
} from '#src/core/desktop/types.ts';
import { reasonOf, reasonOr } from '#src/core/reason-of.ts';
import { type CapturedFrames, openCapturedFrames } from './captured-frames.ts';
import { closeParkedHevcPorts, listenForHevcPorts, sendHevcFrame, waitForHevcPort } from './frame-ports.ts';
import { hevcError, hevcText } from './hevc-texts.ts';

const STATUS_POLL_MS = 250;
const PUBLISHED_WITHIN_MS = 20_000;
/** How long to wait if the captured screen has no frame yet. */
const NO_PICTURE_MS = 10;

type Publisher = Required<Pick<DesktopShellBridge, 'startHevcScreenShare' | 'stopHevcScreenShare'>> &
  Pick<DesktopShellBridge, 'getHevcScreenShareStatus'>;

/** The most recent start. Its signal also ends the transfer of frames. */
let newest: AbortController | undefined;
let openPort: MessagePort | undefined;

export async function getHevcCapability(): Promise<HevcCapability> {
  const unavailable = { available: false, encoder: null, backend: null, device: null };
  const shell = getDesktopShell();
  if (!shell?.getHevcScreenShareCapability) return { ...unavailable, reason: hevcText('unavailable') };
  try {
    return await shell.getHevcScreenShareCapability();
  } catch (error) {
    return { ...unavailable, reason: reasonOr(error, hevcText('probeFailed')) };
  }
}

export const onHevcStatus = (listener: (status: HevcScreenShareStatus) => void): Release =>
  listenToDesktop('onHevcScreenShareStatus', listener);

/** Ends frames and pending starts on this side, without informing the shell. */
export function resetHevcPublisher(): void {
  newest?.abort();
  closePorts();
}

export async function stopHevcPublisher(): Promise<HevcScreenShareStatus> {
  newest?.abort();
  try {
    return (await getDesktopShell()?.stopHevcScreenShare?.()) ?? { state: 'idle', active: false };
  } finally {
    closePorts();
  }
}

function closePorts(): void {
  openPort?.close();
  openPort = undefined;
  closeParkedHevcPorts();
}

/** Resolves when the shell is sending video. If it rejects, everything has been cleaned up. */
export async function startHevcPublisher(
  track: MediaStreamTrack,
  options: HevcScreenShareOptions,
): Promise<HevcScreenShareStatus> {
  const publisher = findPublisher();
  const start = new AbortController();
  const { signal } = start;
  newest?.abort();
  newest = start;
  await publisher.stopHevcScreenShare();
  if (signal.aborted) throw hevcError('cancelled');
  closePorts();
  if (track.readyState !== 'live') throw hevcError('sourceEnded');
  track.contentHint = 'detail';
  listenForHevcPorts();
  const frames = openCapturedFrames(track, options.width, options.height);
  let isShellStarted = false;
  let port: MessagePort | undefined;
  try {
    await frames.first(signal);
    const firstFrame = await frames.read();
    if (signal.aborted) throw hevcError('cancelled');
    const status = await publisher.startHevcScreenShare(options);
    isShellStarted = true;
    if (signal.aborted) throw hevcError('superseded');
    if (!status.sessionId) throw hevcError('noSession');
    port = await waitForHevcPort(status.sessionId, signal);
    openPort = port;
    port.postMessage({ type: 'stage', stage: 'Sending verified capture frame' });
    if (!(await sendHevcFrame(port, firstFrame, 1, signal))) throw hevcError('cancelledBeforeFirstFrame');
    void sendFrames(publisher, port, frames, options.frameRate, signal);
    return await untilPublished(publisher, status, signal);
  } catch (error) {
    start.abort();
    frames.close();
    if (port) closePort(port);
    // Also if the start was cancelled while the shell was starting, because nothing else would stop it.
    if (isShellStarted && newest === start) await publisher.stopHevcScreenShare().catch(() => {});
    throw hevcError('startFailed', { reason: reasonOf(error) });
  }
}

function findPublisher(): Publisher {
  const shell = getDesktopShell();
  if (!shell?.startHevcScreenShare || !shell.stopHevcScreenShare) throw hevcError('shellLacksIt');
  if (typeof document === 'undefined' || !('VideoFrame' in globalThis) || !('OffscreenCanvas' in globalThis)) {
    throw hevcError('cantConvert');
  }
  return shell as Publisher;
}

/** Sends the next frame when the shell has accepted the previous one, limited to the requested frame rate. */
async function sendFrames(
  publisher: Publisher,
  port: MessagePort,
  frames: CapturedFrames,
  frameRate: number,
  signal: AbortSignal,
): Promise<void> {
  try {
    for (let sequence = 2; !signal.aborted;) {
      const startedMs = steadyMs();
      if (!frames.isReady()) {
        await sleep(NO_PICTURE_MS, signal);
        continue;
      }
      if (!(await sendHevcFrame(port, await frames.read(), sequence++, signal))) break;
      await sleep(Math.max(0, 1000 / frameRate - (steadyMs() - startedMs)), signal);
    }
  } catch (error) {
    if (!signal.aborted) await reportFailure(publisher, port, error);
  } finally {
    frames.close();
    closePort(port);
  }
}

async function reportFailure(publisher: Publisher, port: MessagePort, error: unknown): Promise<void> {
  console.warn('[screen-share] H.265 frame conversion stopped', error);
  try {
    port.postMessage({ type: 'error', error: reasonOf(error) });
  } catch {
    // The publisher is stopped below in any case.
  }
  await publisher.stopHevcScreenShare().catch((failure: unknown) => {
    console.warn('[screen-share] failed to stop the H.265 publisher', failure);
  });
}

function closePort(port: MessagePort): void {
  port.close();
  if (openPort === port) openPort = undefined;
}

async function untilPublished(
  publisher: Publisher,
  first: HevcScreenShareStatus,
  signal: AbortSignal,
): Promise<HevcScreenShareStatus> {
  if (!publisher.getHevcScreenShareStatus) return first;
  const untilMs = steadyMs() + PUBLISHED_WITHIN_MS;
  while (!signal.aborted && steadyMs() < untilMs) {
    const status = await publisher.getHevcScreenShareStatus();
    if (status.state === 'published' && (status.encodedBytes ?? 0) > 0) return status;
    if (status.state === 'error') throw new Error(status.error || hevcText('pipelineFailed'));
    await sleep(STATUS_POLL_MS, signal);
  }
  if (!signal.aborted) throw hevcError('noVideo');
  const { error, reason } = await publisher.getHevcScreenShareStatus();
  throw new Error(error || reason || hevcText('cancelled'));
}
