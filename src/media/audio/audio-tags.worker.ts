import { BlobSource, UrlSource } from 'mediabunny';
import type { WorkerReport } from '../workers/timed-worker.ts';
import { readAudioTags, type WorkerAudioTags } from './audio-tags.ts';

declare const self: DedicatedWorkerGlobalScope;

const report = (message: WorkerReport<WorkerAudioTags>) => self.postMessage(message);

self.onmessage = async ({ data: url }: MessageEvent<string>) => report({ answer: await readTagsAt(url) });
report('ready');

async function readTagsAt(url: string): Promise<WorkerAudioTags> {
  // For files on the web, only the parts with metadata are downloaded.
  if (!url.startsWith('blob:')) return readAudioTags(new UrlSource(url, { getRetryDelay: () => null }));
  const response = await fetch(url).catch(() => undefined); // It may have been revoked.
  return response ? readAudioTags(new BlobSource(await response.blob())) : {};
}
