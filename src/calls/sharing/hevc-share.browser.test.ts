import { Room } from 'livekit-client';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { DesktopShellBridge, HevcScreenShareStatus } from '#src/core/desktop/types.ts';
import { HevcShare } from './hevc-share.ts';
import { DEFAULT_SCREEN_SHARE_QUALITY } from './quality.ts';

const RED = '#ff0000';
const BLUE = '#0000ff';

/** A captured screen of a single colour. */
function captureScreen(colour: string): MediaStream {
  const canvas = document.createElement('canvas');
  const context = canvas.getContext('2d')!;
  const draw = () => {
    context.fillStyle = colour;
    context.fillRect(0, 0, canvas.width, canvas.height);
  };
  draw();
  const timer = setInterval(draw, 20);
  onTestFinished(() => clearInterval(timer));
  return canvas.captureStream(30);
}

/** Accepts frames as the desktop shell does, and records the colour in the middle of each. */
function installShell() {
  let sessions = 0;
  let emit: (status: HevcScreenShareStatus) => void = () => {};
  let status: HevcScreenShareStatus = { state: 'idle', active: false };
  const shell = {
    log: [] as string[],
    colours: [] as string[],
    emit: (next: HevcScreenShareStatus) => emit(next),
    takesFrames: true,
  };
  const bridge: DesktopShellBridge = {
    getHevcScreenShareCapability: async () => ({
      available: true,
      encoder: 'hevc',
      backend: 'Test',
      device: null,
      reason: null,
    }),
    async startHevcScreenShare({ width, height, token }) {
      const sessionId = `session-${++sessions}`;
      shell.log.push(`start ${token}`);
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = ({ data }) => {
        if (data.type !== 'frame' || !shell.takesFrames) return;
        const pixel = new Uint8Array(data.frame, ((height * width + width) / 2) * 4, 3);
        shell.colours.push([...pixel].map((value) => (value > 128 ? 'f' : '0')).join(''));
        status = { state: 'published', active: true, sessionId, encodedBytes: 1 };
        port1.postMessage({ type: 'frame-ack', sequence: data.sequence });
      };
      window.postMessage({ type: 'sarvik:hevc-screen-share-port', sessionId }, '*', [port2]);
      status = { state: 'starting', active: true, sessionId };
      return status;
    },
    async stopHevcScreenShare() {
      shell.log.push('stop');
      status = { ...status, state: 'stopped', active: false };
      return status;
    },
    getHevcScreenShareStatus: async () => status,
    onHevcScreenShareStatus(listener) {
      emit = listener;
      return () => {};
    },
  };
  vi.stubGlobal('sarvikDesktop', bridge);
  return shell;
}

/** The room isn't connected, and the broker issues a new identity with each token. */
function openShare(announce: (identities: readonly string[]) => Promise<void> = async () => {}) {
  let tokens = 0;
  const { fetch } = globalThis;
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, options) => {
    if (!new Request(address).url.startsWith('https://broker.example')) return fetch(address, options);
    const identity = `screen-${++tokens}`;
    return Response.json({ token: identity, url: 'wss://media.example', identity });
  });
  const announced: (readonly string[])[] = [];
  const share = new HevcShare({
    token: { token: 'own', url: 'wss://media.example', identity: 'own', origin: 'https://broker.example' },
    room: new Room(),
    voice: {
      room: { pk: '1'.repeat(64) as Pubkey, sk: new Uint8Array(32).fill(1) },
      mediaKey: new Uint8Array(32).fill(2),
    },
    onIdentities: () => {},
    async announceIdentities(identities) {
      announced.push(identities);
      await announce(identities);
    },
  });
  onTestFinished(share.watch());
  return { share, announced };
}

const QUALITY = { ...DEFAULT_SCREEN_SHARE_QUALITY, resolution: '720p', codec: 'h265' } as const;

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('HevcShare sends the frames of the current screen to the shell, also after a change', async () => {
  const shell = installShell();
  const { share, announced } = openShare();
  const first = captureScreen(RED);
  await share.start(first, QUALITY);
  expect(share.state()).toMatchObject({
    publisherIdentity: 'screen-1',
    status: { state: 'published', sessionId: 'session-1' },
  });
  await vi.waitFor(() => expect(shell.colours.length).toBeGreaterThan(3));
  expect(new Set(shell.colours.splice(0))).toEqual(new Set(['f00']));

  await share.start(captureScreen(BLUE), QUALITY);
  expect(first.getVideoTracks()[0]?.readyState).toBe('ended');
  expect(announced).toEqual([['screen-1'], [], ['screen-2']]);
  expect(shell.colours.at(-1)).toBe('00f');
  shell.emit({ state: 'stopped', active: false, sessionId: 'session-1' });
  expect(share.state().status.active).toBe(true);

  shell.emit({ state: 'error', active: false, sessionId: 'session-2', error: 'The card is gone.' });
  expect(share.state()).toMatchObject({
    previewTrack: undefined,
    status: { state: 'error', error: 'The card is gone.' },
  });
  await vi.waitFor(() => expect(announced.at(-1)).toEqual([]));
});

test('stop cancels a share that is still starting', async () => {
  const shell = installShell();
  shell.takesFrames = false;
  const { share } = openShare();
  const stream = captureScreen(RED);
  const failure = share.start(stream, QUALITY).catch(String);
  await vi.waitFor(() => expect(shell.log).toContain('start screen-1'));
  await share.stop();
  expect(await failure).toContain('cancelled');
  expect(shell.log.at(-1)).toBe('stop');
  expect(stream.getVideoTracks()[0]?.readyState).toBe('ended');
  expect(share.state().status).toMatchObject({ state: 'stopped', active: false });
});

test('a share does not start if no relay accepts its announcement', async () => {
  const shell = installShell();
  const { share } = openShare(async ([identity]) => {
    if (identity) throw new Error('No relay took it.');
  });
  const stream = captureScreen(RED);
  await expect(share.start(stream, QUALITY)).rejects.toThrow('No relay took it.');
  expect(shell.log).not.toContain('start screen-1');
  expect(stream.getVideoTracks()[0]?.readyState).toBe('ended');
  expect(share.state().status).toEqual({ state: 'error', active: false, error: 'No relay took it.' });
});
