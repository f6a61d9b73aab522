import { readRecordingNotes, claimRecording, removeRecording } from '#src/media/recording/staged-recordings.ts';
import type { RecorderWorkerAnswer, RecorderWorkerMessage, StagedRecordingFile } from '#src/media/recording/types.ts';
import type { RecordingNotes } from '#src/media/recording/recording-notes.ts';
import { saveRecording } from './save-recording.ts';

/** Repairs and saves the files of an interrupted recording, unless another tab is still recording. */
export async function recoverRecording(id: string): Promise<void> {
  if (!(await claimRecording(id))) return;
  const notes = await readRecordingNotes(id);
  const files = notes ? await repairFiles(id, notes) : [];
  if (!notes || files.length === 0) return removeRecording(id);
  await saveRecording(Promise.resolve({ id, label: notes.label, files, destination: { kind: 'download' } }));
}

function repairFiles(id: string, { files, label }: RecordingNotes): Promise<readonly StagedRecordingFile[]> {
  const worker = new Worker(new URL('../../media/recording/recorder.worker.ts', import.meta.url), {
    type: 'module',
    name: 'recorder',
  });
  const { promise, reject, resolve } = Promise.withResolvers<readonly StagedRecordingFile[]>();
  worker.onerror = ({ message }) => reject(new Error(message));
  worker.onmessage = ({ data }: MessageEvent<RecorderWorkerAnswer>) => {
    if (data.type === 'stopped') resolve(data.files);
    if (data.type === 'error') reject(new Error(data.message));
  };
  worker.postMessage({ type: 'repair', id, format: label.format, files } satisfies RecorderWorkerMessage);
  return promise.finally(() => worker.terminate());
}
