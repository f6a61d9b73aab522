// Members who call each other. Each has their own browser, whose microphone plays a distinct tone, so that the others
// can tell whom they hear.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Room, RoomOptions } from 'livekit-client';
import { chromium, type Browser, type BrowserContextOptions, type Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll } from 'vitest';
import { CHROMIUM_ARGS, chromiumPath } from '../../chromium.ts';
import { startVoice, type VoiceServers } from '../../network/voice.ts';
import { DESK } from './member-pages.ts';
import { freePortBase } from './free-port-base.ts';
import { type OwnRelaysOptions, startOwnRelays } from './own-relays.ts';
import { member, signIn } from './steps.ts';

/** In hertz. No tone is an octave of another, or one of the program's own sounds. */
export const TONES = { alice: 500, bob: 700, owner: 900, ines: 1_150 } as const;
export type CallerName = keyof typeof TONES;
const AUDIBLE_DB = -50;

const CALL_ARGS = [
  ...CHROMIUM_ARGS,
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
  '--autoplay-policy=no-user-gesture-required',
];
/** Audio processing that would remove a pure tone as noise. */
const UNPROCESSED = { noiseSuppression: false, echoCancellation: false, autoGainControl: false, rnnoise: false };

/** Call this once at the top of a test file. The file gets its own relays, brokers and media server. */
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

  /** Signs in, and opens the main chat. `args`: for the browser. */
  async function arrive(
    name: CallerName,
    options: BrowserContextOptions = DESK,
    args: readonly string[] = [],
  ): Promise<Page> {
    const tone = join(folder, `${name}.wav`);
    await writeFile(tone, wavOf(TONES[name]));
    const browser = await chromium.launch({
      executablePath: chromiumPath(),
      args: [...CALL_ARGS, ...args, `--use-file-for-fake-audio-capture=${tone}`],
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

/** Clicking a voice channel joins its call. Everybody joins muted. */
export const joinVoice = (page: Page, channel = 'on-air'): Promise<void> =>
  page.getByRole('link', { name: channel }).first().click();

export const unmute = (page: Page): Promise<void> =>
  page.getByRole('button', { name: 'Unmute microphone' }).first().click();

/** Navigates like a link in the program, without loading the page again. */
export const visit = (page: Page, path: string): Promise<void> =>
  page.evaluate((to) => {
    history.pushState(null, '', to);
    dispatchEvent(new PopStateEvent('popstate'));
  }, path);

/** Bans a member from the member list, as the owner can do during a call. */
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

/** The members whose tones this page plays at this moment. */
export async function heardBy(page: Page): Promise<CallerName[]> {
  const names = Object.keys(TONES) as CallerName[];
  const levels = await page.evaluate(
    listen,
    names.map((name) => TONES[name]),
  );
  return names.filter((_, at) => levels[at]! > AUDIBLE_DB);
}

/**
 * Joins the media room with a broker's token but without the members' keys, as the media server could. Sends the tone
 * of Ines there.
 */
export async function intrude(page: Page, { brokers: [broker], media }: VoiceServers): Promise<Page> {
  const spy = await page.context().newPage();
  await spy.goto(media.url.replace(/^ws/, 'http'));
  await spy.addScriptTag({ path: 'node_modules/livekit-client/dist/livekit-client.umd.js' });
  await spy.evaluate(
    async ([url, token, hz]) => {
      const { LivekitClient } = globalThis as unknown as {
        LivekitClient: { Room: new (options: RoomOptions) => Room };
      };
      const room = new LivekitClient.Room({ webAudioMix: true });
      room.on('trackSubscribed', (track) => void track.attach());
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

/** How many audio tracks the page receives, whether or not it can decrypt them. */
export const soundsFor = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const { connections = [] } = globalThis as unknown as { readonly connections?: RTCPeerConnection[] };
    const reports = await Promise.all(connections.map((connection) => connection.getStats()));
    return reports
      .flatMap((report) => [...(report as unknown as Map<string, RTCInboundRtpStreamStats>).values()])
      .filter(
        ({ kind, packetsReceived = 0, type }) => type === 'inbound-rtp' && kind === 'audio' && packetsReceived > 50,
      ).length;
  });

/** Publishes the page's microphone a second time under another source, as a modified client could. */
export const publishVoiceAs = (page: Page, source: 'unknown' | 'camera'): Promise<void> =>
  page.evaluate(async (name) => {
    interface Fiber {
      readonly child: Fiber | null;
      readonly sibling: Fiber | null;
      readonly memoizedProps: { readonly value?: Partial<Room> | null } | null;
    }
    const holdsRoom = (fiber: Fiber) => fiber.memoizedProps?.value?.localParticipant !== undefined;
    const root = [...document.querySelectorAll('body > *')]
      .flatMap((element) => Object.entries(element))
      .find(([name]) => name.startsWith('__reactContainer$'))?.[1] as Fiber;
    const waiting = [root];
    while (!holdsRoom(waiting.at(-1)!)) {
      const { child, sibling } = waiting.pop()!;
      waiting.push(...[child, sibling].filter((each) => each !== null));
    }
    const { localParticipant } = waiting.at(-1)!.memoizedProps!.value as Room;
    const voice = await navigator.mediaDevices.getUserMedia({ audio: true });
    await localParticipant.publishTrack(voice.getAudioTracks()[0]!, { source: name as never });
  }, source);

/** From now on the page receives nothing from its relays, as if its program ignored them. */
export const ignoreRelays = (page: Page): Promise<void> =>
  page.evaluate(() => {
    (globalThis as unknown as Listening).ignoresRelays = true;
  });

interface Listening {
  ignoresRelays?: boolean;
  connections?: RTCPeerConnection[];
  /** The audio output of each context. */
  outputs?: Map<BaseAudioContext, AnalyserNode>;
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
  const outputs = (page.outputs = new Map<BaseAudioContext, AnalyserNode>());
  const { prototype } = AudioNode;
  const connect = Object.getOwnPropertyDescriptor(prototype, 'connect')?.value as (...target: unknown[]) => unknown;
  Object.assign(prototype, {
    connect(this: AudioNode, ...target: unknown[]) {
      if (target[0] === this.context.destination) {
        const output =
          outputs.get(this.context) ?? new AnalyserNode(this.context, { fftSize: 8_192, smoothingTimeConstant: 0 });
        outputs.set(this.context, output);
        Reflect.apply(connect, this, [output]);
      }
      return Reflect.apply(connect, this, target);
    },
  });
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

/** The volume of these frequencies in the page's audio output, in decibels. */
async function listen(pitches: readonly number[]): Promise<number[]> {
  const { outputs = new Map() } = globalThis as unknown as Listening;
  await new Promise((resolve) => setTimeout(resolve, 250));
  const spectra = [...outputs]
    .filter(([{ state }]) => state === 'running')
    .map(([{ sampleRate }, output]) => {
      const loudness = new Float32Array(output.frequencyBinCount);
      output.getFloatFrequencyData(loudness);
      return { loudness, perHz: output.fftSize / sampleRate };
    });
  return pitches.map((hz) =>
    Math.max(
      ...spectra.map(({ loudness, perHz }) => {
        const at = Math.round(hz * perHz);
        const around = Math.max(...loudness.slice(at - 16, at - 7), ...loudness.slice(at + 8, at + 17));
        return loudness[at]! > around + 10 ? loudness[at]! : -Infinity;
      }),
    ),
  );
}

/** One second of a tone, which can be looped without a gap. */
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
