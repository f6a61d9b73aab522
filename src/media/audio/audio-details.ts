// Title, cover and waveform of audio files.
import { readResponseCapped } from '#src/core/media/read-response-capped.ts';
import { createLazyAnswers, useLazyAnswer } from '../workers/lazy-answers.ts';
import { createTimedWorker } from '../workers/timed-worker.ts';
import type { WorkerAudioTags } from './audio-tags.ts';
import { WAVEFORM_MAX_BYTES, waveformFromBlob } from './waveform.ts';

export interface AudioTags extends Omit<WorkerAudioTags, 'cover'> {
  /** An object URL. */
  readonly coverUrl?: string | undefined;
}

const TAGS_LIMIT_MS = 20_000;
const MAX_WAVEFORMS = 500;

const askForTags = createTimedWorker<string, WorkerAudioTags>(
  () => new Worker(new URL('./audio-tags.worker.ts', import.meta.url), { type: 'module', name: 'audio tags' }),
  TAGS_LIMIT_MS,
  {},
  { endsIdle: true },
);

const tags = createLazyAnswers<AudioTags>(
  'audio tags',
  async (source) => {
    const found = await askForTags(source);
    return found && toAudioTags(found);
  },
  { onDrop: (dropped) => dropped?.coverUrl && URL.revokeObjectURL(dropped.coverUrl) },
);
const waveforms = createLazyAnswers<readonly number[]>(
  'waveforms',
  async (source) => (await waveformFromUrl(source)) ?? null,
  { limit: MAX_WAVEFORMS },
);

/** `url` identifies the file, `source` is where it loads from. */
export const useAudioTags = (url: string, source: string | undefined): AudioTags | null =>
  useLazyAnswer(tags, url, source ?? null);
export const useAudioWaveform = (url: string, source: string | undefined): readonly number[] | null =>
  useLazyAnswer(waveforms, url, source ?? null);

const toAudioTags = ({ cover, ...texts }: WorkerAudioTags): AudioTags => ({
  ...texts,
  coverUrl: cover && URL.createObjectURL(cover),
});

async function waveformFromUrl(url: string): Promise<readonly number[] | undefined> {
  const response = await fetch(url);
  return response.ok ? waveformFromBlob(new Blob([await readResponseCapped(response, WAVEFORM_MAX_BYTES)])) : undefined;
}
