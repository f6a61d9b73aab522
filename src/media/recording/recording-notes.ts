// Each recording has a notes file with the data for its file names, one line for each item. Lines are only appended, so
// existing ones stay intact whatever happens. A recording without notes is already saved, or was never started.
import { flag, number, object, oneOf, parseJsonObject, text, valueOf } from '#src/core/shapes.ts';
import { RECORDING_FORMATS } from './formats.ts';
import type { RecordingLabel, StagedRecordingFile } from './types.ts';

export const NOTES_FILE = 'notes';

const labelShape = object({
  format: oneOf(...RECORDING_FORMATS),
  template: text,
  perUser: flag,
  host: text,
  channel: text,
  startedAtMs: number,
});
const fileShape = object({ staged: text, title: text });

export interface RecordingNotes {
  readonly label: RecordingLabel;
  readonly files: readonly StagedRecordingFile[];
}

export const noteLine = (note: RecordingLabel | StagedRecordingFile): Uint8Array<ArrayBuffer> =>
  new TextEncoder().encode(`${JSON.stringify(note)}\n`);

export function parseNotes(notes: string): RecordingNotes | undefined {
  const [first, ...rest] = notes.split('\n').map(parseJsonObject);
  const label = valueOf(labelShape, first);
  if (!label) return undefined;
  return { label, files: rest.map((line) => valueOf(fileShape, line)).filter((file) => file !== undefined) };
}
