import { unzipSync } from 'fflate';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { cdp, userEvent } from 'vitest/browser';
import { sleep } from '#src/core/clock.ts';
import { exportRecording, type SavedRecording } from '#src/media/recording/export-recording.ts';
import type { RecordingFormat } from '#src/media/recording/formats.ts';
import { stagedRecordingIds } from '#src/media/recording/staged-recordings.ts';
import type {
  RecorderWorkerAnswer,
  RecorderWorkerMessage,
  RecordingLabel,
  RecordTapMessage,
} from '#src/media/recording/types.ts';
import { CallRecorder } from './call-recorder.ts';
import { CallRecording, type RecordingError } from './call-recording.ts';
import { recoverRecording } from './recover-recording.ts';

const RATE = 48_000;
const label: RecordingLabel = {
  format: 'flac',
  template: '%host/%user',
  perUser: true,
  host: 'Host',
  channel: 'Lounge',
  startedAtMs: 0,
};

let page: AudioContext;
/** The files that the browser was asked to download. */
let downloads: { readonly name: string; readonly bytes: Promise<Uint8Array<ArrayBuffer>> }[];
const catchDownload = (event: Event) => {
  const link = event.target;
  if (!(link instanceof HTMLAnchorElement) || !link.download) return;
  event.preventDefault();
  const bytes = fetch(link.href).then(async (answer) => new Uint8Array(await answer.arrayBuffer()));
  downloads.push({ name: link.download, bytes });
};

beforeEach(async () => {
  await userEvent.click(document.body);
  page = new AudioContext();
  downloads = [];
  document.addEventListener('click', catchDownload);
});
afterEach(async () => {
  document.removeEventListener('click', catchDownload);
  await page.close();
});

/** A voice, simulated by a constant tone. */
function voice(key: string, hertz: number) {
  const out = page.createMediaStreamDestination();
  const tone = new OscillatorNode(page, { frequency: hertz });
  tone.connect(new GainNode(page, { gain: 0.3 })).connect(out);
  tone.start();
  return { key, title: key, track: out.stream.getAudioTracks()[0]! };
}

/**
 * The strongest frequency at a position, in steps of 100; 0 for silence. On a busy machine, the browser drops short
 * pieces of a tone.
 */
function pitchAt(audio: AudioBuffer, seconds: number): number {
  const piece = audio.getChannelData(0).slice(seconds * RATE, (seconds + 0.1) * RATE);
  const strengths = Array.from({ length: 10 }, (_, index) => {
    const step = (2 * Math.PI * (index + 1) * 100) / RATE;
    const shareOf = (wave: (angle: number) => number) =>
      piece.reduce((sum, sample, at) => sum + sample * wave(at * step), 0) / piece.length;
    return Math.hypot(shareOf(Math.sin), shareOf(Math.cos));
  });
  const strongest = Math.max(...strengths);
  return strongest > 0.01 ? (strengths.indexOf(strongest) + 1) * 100 : 0;
}

const listen = (bytes: Uint8Array<ArrayBuffer>): Promise<AudioBuffer> =>
  new OfflineAudioContext(1, 1, RATE).decodeAudioData(bytes.slice().buffer);

const noFailure = (error: RecordingError) => expect.unreachable(error.message);

test('a multichannel recording has one file per voice, all with the same timeline', async () => {
  const [ana, bob] = [voice('Ana', 400), voice('Bob', 900)];
  const recording = await CallRecording.prepare('multichannel', 'flac');
  recording.begin(label, noFailure);
  recording.setSources([ana]);
  await sleep(1_000);
  recording.setSources([ana, bob]);
  await sleep(1_000);
  recording.setSources([bob]);
  expect([...recording.capturing()]).toEqual(['Bob']);
  await sleep(1_000);
  const { files } = await recording.stop();

  const saved = await exportRecording({ id: recording.id, label, files, destination: { kind: 'download' } });
  expect(saved).toEqual<SavedRecording>({ count: 2, names: [expect.stringMatching(/^Host - .*\.zip$/)] });
  const archive = unzipSync(await downloads[0]!.bytes);
  expect([downloads.length, ...Object.keys(archive)]).toEqual([1, 'Host/Ana.flac', 'Host/Bob.flac']);
  const [first, second] = await Promise.all(Object.values(archive).map((bytes) => listen(bytes.slice())));
  expect(first!.length).toBe(second!.length);
  expect([0.5, 1.5, 2.6].map((at) => [pitchAt(first!, at), pitchAt(second!, at)])).toEqual([
    [400, 0],
    [400, 900],
    [0, 900],
  ]);
});

test.each(['flac', 'wav', 'opus'] as const)(
  'a mixdown recording saves one %s file in the chosen folder',
  async (format) => {
    const device = await navigator.storage.getDirectory();
    const folder = await device.getDirectoryHandle('music', { create: true });
    // Removed because other tests check what the device has stored.
    onTestFinished(() => device.removeEntry('music', { recursive: true }));
    const recording = await CallRecording.prepare('mixdown', format);
    const mixed = { ...label, format, perUser: false };
    recording.begin(mixed, noFailure);
    recording.setSources([voice('Ana', 700), voice('Bob', 700)]);
    await sleep(1_000);
    const { files } = await recording.stop();
    const destination = { kind: 'folder', handle: folder } as const;
    const saved = await exportRecording({ id: recording.id, label: mixed, files, destination });
    expect(saved).toEqual({ count: 1, names: [`Host/Mixdown.${format}`] });
    const file = await (await folder.getDirectoryHandle('Host')).getFileHandle(`Mixdown.${format}`);
    const audio = await listen(new Uint8Array(await (await file.getFile()).arrayBuffer()));
    expect(pitchAt(audio, 0.6)).toBe(700);
    expect(await stagedRecordingIds()).not.toContain(recording.id);
  },
);

/** Opens the recorder's worker and sends it a 500 Hz tone on demand. */
async function openWorker(id: string, format: RecordingFormat) {
  const worker = new Worker(new URL('../../media/recording/recorder.worker.ts', import.meta.url), { type: 'module' });
  const post = (message: RecorderWorkerMessage, transfer: Transferable[] = []) => worker.postMessage(message, transfer);
  const nextAnswer = () =>
    new Promise<RecorderWorkerAnswer>((resolve) => {
      worker.onmessage = ({ data }: MessageEvent<RecorderWorkerAnswer>) => resolve(data);
    });
  const ready = nextAnswer();
  post({ type: 'init', id, format, sampleRate: RATE });
  await ready;
  post({ type: 'start', startFrame: 1_000, label: { ...label, format } });
  const { port1, port2 } = new MessageChannel();
  post({ type: 'track', key: 'ana', title: 'Ana', port: port2 }, [port2]);
  const hum = (seconds: number) => {
    for (let frame = 0; frame < seconds * RATE; frame += 4_000) {
      const d = Float32Array.from({ length: 4_000 }, (_, at) => Math.sin(((frame + at) / RATE) * 1_000 * Math.PI) / 2);
      port1.postMessage({ f: 1_000 + frame, d } satisfies RecordTapMessage);
    }
  };
  return { worker, post, nextAnswer, hum };
}

test.each(['flac', 'wav', 'opus'] as const)(
  'a %s recording left by a closed page is saved by recoverRecording',
  async (format) => {
    const id = crypto.randomUUID();
    const { hum, worker } = await openWorker(id, format);
    hum(3);
    await sleep(1_000);
    worker.terminate();
    await sleep(200);

    await recoverRecording(id);
    expect(downloads.map(({ name }) => name)).toEqual([`Host - Ana.${format}`]);
    const audio = await listen(await downloads[0]!.bytes);
    expect(audio.duration).toBeGreaterThan(format === 'opus' ? 1.5 : 2.8);
    expect([0.2, 1.2].map((at) => pitchAt(audio, at))).toEqual([500, 500]);
  },
);

test('a full storage ends the recording, and the recorded audio can be saved and recovered', async () => {
  const { usage = 0 } = await navigator.storage.estimate();
  const limit = { origin: location.origin, quotaSize: usage + 4_000_000 };
  await cdp().send('Storage.overrideQuotaForOrigin', limit);
  try {
    const id = crypto.randomUUID();
    const { hum, nextAnswer, post } = await openWorker(id, 'wav');
    const failure = nextAnswer();
    hum(60);
    expect(await failure).toMatchObject({ type: 'error', quota: true });
    const stopped = nextAnswer();
    post({ type: 'stop', endFrame: 0 });
    expect(await stopped).toEqual({ type: 'stopped', files: [{ staged: '0.wav', title: 'Ana' }] });

    const wav: RecordingLabel = { ...label, format: 'wav' };
    const files = [{ staged: '0.wav', title: 'Ana' }];
    await exportRecording({ id, label: wav, files, destination: { kind: 'download' }, isDeviceFull: true });
    await recoverRecording(id);
    expect(downloads.length).toBe(2);
    const audio = await listen(await downloads[1]!.bytes);
    expect(audio.duration).toBeGreaterThan(5);
    expect(pitchAt(audio, audio.duration - 0.2)).toBe(500);
  } finally {
    await cdp().send('Storage.overrideQuotaForOrigin', { origin: location.origin });
  }
});

test('a recording starts only after it was announced, and stops when the user leaves the call', async () => {
  const recorder = new CallRecorder();
  const announced: boolean[] = [];
  let leave = () => {};
  const attend = (answer: () => boolean) =>
    (leave = recorder.attend({
      names: () => label,
      announce: async (isOn) => {
        announced.push(isOn);
        return answer();
      },
    }));
  const start = () => recorder.start({ mode: 'mixdown', format: 'flac', template: '' }, { kind: 'download' });

  attend(() => false);
  await start();
  leave();
  attend(() => {
    leave();
    return true;
  });
  await start();
  expect([announced, recorder.read().status, downloads]).toEqual([[true, true, false], 'idle', []]);

  attend(() => true);
  await start();
  expect(recorder.read().status).toBe('recording');
  leave();
  await expect.poll(() => downloads.map(({ name }) => name)).toEqual([expect.stringContaining('Mixdown.flac')]);
});
