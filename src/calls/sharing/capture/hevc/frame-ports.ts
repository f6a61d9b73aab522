// The ports through which the desktop shell receives frames. It provides one per session, possibly before anything
// waits for it.
import { isRecord } from '#src/core/shapes.ts';
import { hevcError } from './hevc-texts.ts';
import { waitOnce } from './wait-once.ts';

const PORT_MESSAGE = 'sarvik:hevc-screen-share-port';
const PORT_WAIT_MS = 5_000;
const ACCEPT_WAIT_MS = 10_000;

const parked = new Map<string, MessagePort>();
const waiting = new Map<string, (port: MessagePort) => void>();
let isListening = false;

/** Called when the first screen is shared. */
export function listenForHevcPorts(): void {
  if (isListening) return;
  isListening = true;
  window.addEventListener('message', takePort);
}

function takePort({ source, data, ports: [port] }: MessageEvent<unknown>): void {
  if (source !== window || !isRecord(data) || data.type !== PORT_MESSAGE) return;
  const { sessionId } = data;
  if (typeof sessionId !== 'string' || !port) return;
  port.start();
  const take = waiting.get(sessionId);
  if (take) return take(port);
  parked.get(sessionId)?.close();
  parked.set(sessionId, port);
}

export function closeParkedHevcPorts(): void {
  for (const port of parked.values()) port.close();
  parked.clear();
}

export async function waitForHevcPort(sessionId: string, signal: AbortSignal): Promise<MessagePort> {
  const port = parked.get(sessionId);
  if (port) {
    parked.delete(sessionId);
    if (!signal.aborted) return port;
    port.close();
  }
  const wait = { withinMs: PORT_WAIT_MS, timeout: () => hevcError('noPort'), signal };
  return waitOnce<MessagePort>(
    wait,
    ({ fail }) => fail(hevcError('cancelled')),
    ({ done, settled }) => {
      waiting.set(sessionId, done);
      settled.addEventListener('abort', () => waiting.delete(sessionId), { once: true });
    },
  );
}

/** Resolves when the shell has accepted the frame, after which the next may follow; false if cancelled. */
export function sendHevcFrame(
  port: MessagePort,
  frame: ArrayBuffer,
  sequence: number,
  signal: AbortSignal,
): Promise<boolean> {
  const wait = { withinMs: ACCEPT_WAIT_MS, timeout: () => hevcError('notAccepted'), signal };
  return waitOnce<boolean>(
    wait,
    ({ done }) => done(false),
    ({ done, fail, settled }) => {
      const onMessage = ({ data }: MessageEvent<unknown>) => {
        if (isRecord(data) && data.type === 'frame-ack' && data.sequence === sequence) done(true);
      };
      port.addEventListener('message', onMessage, { signal: settled });
      try {
        port.postMessage({ type: 'frame', sequence, frame });
      } catch (error) {
        fail(error);
      }
    },
  );
}
