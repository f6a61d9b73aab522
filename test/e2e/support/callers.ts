// Members who talk to each other. Each has a browser of their own, whose microphone plays one tone, so that the others
// can tell who it is that they hear.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Room } from 'livekit-client';
import { chromium, type Browser, type BrowserContextOptions, type Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll } from 'vitest';
import { CHROMIUM_ARGS, chromiumPath } from '../../chromium.ts';
import { startVoice, type VoiceServers } from '../../network/voice.ts';
import { DESK } from './member-pages.ts';
import { freePortBase } from './free-port-base.ts';
import { type OwnRelaysOptions, startOwnRelays } from './own-relays.ts';
import { member, signIn } from './steps.ts';

/** In hertz. No two are confused by an octave, and the program's own tones are others. */
export const TONES = { alice: 500, bob: 700, owner: 900, ines: 1_150 } as const;
export type CallerName = keyof typeof TONES;

const CALL_ARGS = [
  ...CHROMIUM_ARGS,
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
  '--autoplay-policy=no-user-gesture-required',
];
/** What would take a pure tone for noise. */
const UNPROCESSED = { noiseSuppression: false, echoCancellation: false, autoGainControl: false, rnnoise: false };

/** Called once, at the head of a file. Relays, brokers and the media server are its own. */
export function openCallers({ isClosed = false }: Pick<OwnRelaysOptions, 'isClosed'> = {}) {
  const browsers: Browser[] = [];
  let folder: string;
  let relays: Awaited<ReturnType<typeof startOwnRelays>>;
  let voice: VoiceServers;
  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), 'tones-'));
    const port = await freePortBase();
    const started = await startVoice({ brokers: [port, port + 1], media: port + 2, mediaStreams: port + 3 });
    if (!started) throw new Error('Calls need a media server');
    voice = started;
    relays = await startOwnRelays({
      isClosed,
      voice: { brokers: voice.brokers.map(({ url }) => url), media: voice.media.url },
    });
  });
  afterEach(async () => {
    await Promise.all(browsers.splice(0).map((browser) => browser.close()));
    for (const broker of voice.brokers) broker.script();
    relays.reset();
  });
  afterAll(async () => {
    await Promise.all([voice.close(), relays.close(), rm(folder, { recursive: true, force: true })]);
  });

  /** Signed in, with the main chat open. */
  async function arrive(name: CallerName, options: BrowserContextOptions = DESK): Promise<Page> {
    const tone = join(folder, `${name}.wav`);
    await writeFile(tone, wavOf(TONES[name]));
    const browser = await chromium.launch({
      executablePath: chromiumPath(),
      args: [...CALL_ARGS, `--use-file-for-fake-audio-capture=${tone}`],
    });
    browsers.push(browser);
    const device = await relays.openDevice(browser, {
      reducedMotion: 'reduce',
      permissions: ['microphone', 'camera'],
      ...options,
    });
    await device.addInitScript(prepareListening);
    await device.addInitScript((settings) => {
      localStorage.setItem('ostrel:voice:processing', settings);
    }, JSON.stringify(UNPROCESSED));
    const page = await device.newPage();
    await signIn(page, member(name).nsec);
    await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
    return page;
  }
  return {
    arrive,
    voice: () => voice,
    relays: () => relays.relays,
  };
}

/** The row of a voice channel leads into its call. Everybody comes in muted. */
export const joinVoice = (page: Page, channel = 'on-air'): Promise<void> =>
  page.getByRole('link', { name: channel }).first().click();

export const unmute = (page: Page): Promise<void> =>
  page.getByRole('button', { name: 'Unmute microphone' }).first().click();

/** In the list of members, as the owner does it beside the call. */
export async function ban(owner: Page, name: string): Promise<void> {
  const button = (label: string) => owner.getByRole('button', { name: label }).first();
  await button('Community menu').click();
  await button('Moderation').click();
  const views = owner.getByRole('navigation', { name: 'Moderation views' });
  await views.getByRole('button', { name: 'Members' }).click();
  await owner.getByRole('checkbox', { name: `Select ${name}` }).click();
  await button('Ban (1)').click();
  await owner.getByRole('dialog').getByRole('button', { name: 'Ban member' }).click();
  await owner.getByText('Member banned').waitFor();
}

/** The names of those whom this page hears at this moment. */
export async function heardBy(page: Page): Promise<CallerName[]> {
  const peaks = await page.evaluate(listen);
  const names = Object.keys(TONES) as CallerName[];
  return names.filter((name) => peaks.some((hz) => Math.abs(hz - TONES[name]) < 20));
}

/**
 * In the room with a broker's token, as the media server itself is, and without the keys of its members. Speaks there with
 * the tone of Ines.
 */
export async function intrude(page: Page, { brokers: [broker], media }: VoiceServers): Promise<Page> {
  const spy = await page.context().newPage();
  await spy.goto(media.url.replace(/^ws/, 'http'));
  await spy.addScriptTag({ path: 'node_modules/livekit-client/dist/livekit-client.umd.js' });
  await spy.evaluate(
    async ([url, token, hz]) => {
      const { LivekitClient } = globalThis as unknown as { LivekitClient: { Room: new () => Room } };
      const room = new LivekitClient.Room();
      await room.connect(url, token);
      const context = new AudioContext();
      const voice = new OscillatorNode(context, { frequency: hz });
      const output = context.createMediaStreamDestination();
      voice.connect(output);
      voice.start();
      await room.localParticipant.publishTrack(output.stream.getAudioTracks()[0]!);
    },
    [media.url, broker.tokenFor(broker.rooms.at(-1) ?? ''), TONES.ines] as const,
  );
  return spy;
}

/** From now on the page's relays tell it nothing, as if its program did not listen. */
export const ignoreRelays = (page: Page): Promise<void> =>
  page.evaluate(() => {
    (globalThis as unknown as Listening).ignoresRelays = true;
  });

interface Listening {
  ignoresRelays?: boolean;
  connections?: RTCPeerConnection[];
  ear?: AudioContext;
}

function prepareListening(): void {
  const page = globalThis as unknown as Listening;
  const connections: RTCPeerConnection[] = [];
  page.connections = connections;
  globalThis.RTCPeerConnection = class extends RTCPeerConnection {
    constructor(options?: RTCConfiguration) {
      super(options);
      connections.push(this);
    }
  };
  globalThis.WebSocket = class extends WebSocket {
    constructor(url: string | URL, protocols?: string | string[]) {
      super(url, protocols);
      const isRelay = !String(url).includes('/rtc');
      this.addEventListener('message', (message) => {
        if (isRelay && page.ignoresRelays) message.stopImmediatePropagation();
      });
    }
  };
}

/** The loudest pitch of each voice that arrives, as its receiver decodes it. */
async function listen(): Promise<number[]> {
  const page = globalThis as unknown as Listening;
  const ear = (page.ear ??= new AudioContext());
  const tracks = (page.connections ?? [])
    .filter(({ connectionState }) => connectionState === 'connected')
    .flatMap((connection) => connection.getReceivers().map(({ track }) => track))
    .filter(({ kind, muted, readyState }) => kind === 'audio' && readyState === 'live' && !muted);
  const analysers = tracks.map((track) => {
    const analyser = new AnalyserNode(ear, { fftSize: 8_192, smoothingTimeConstant: 0 });
    const source = ear.createMediaStreamSource(new MediaStream([track]));
    source.connect(analyser);
    return { analyser, source };
  });
  await new Promise((resolve) => setTimeout(resolve, 250));
  return analysers.flatMap(({ analyser, source }) => {
    const loudness = new Float32Array(analyser.frequencyBinCount);
    analyser.getFloatFrequencyData(loudness);
    source.disconnect();
    const peak = loudness.indexOf(Math.max(...loudness));
    return loudness[peak]! > -50 ? (peak * ear.sampleRate) / analyser.fftSize : [];
  });
}

/** A second of one tone, which browsers repeat without a seam. */
function wavOf(hz: number): Buffer {
  const rate = 48_000;
  const data = Buffer.alloc(rate * 2);
  for (let at = 0; at < rate; at++) {
    data.writeInt16LE(Math.round(Math.sin((2 * Math.PI * hz * at) / rate) * 12_000), at * 2);
  }
  const header = Buffer.alloc(44);
  header.write('RIFF', 0);
  header.writeUInt32LE(36 + data.length, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(rate, 24);
  header.writeUInt32LE(rate * 2, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(data.length, 40);
  return Buffer.concat([header, data]);
}
