// What the page, the audio thread and the worker tell each other about a recording.
import type { RecordingFormat } from './formats.ts';

/** What the names of the files are made of. It is kept beside them, for whoever finds them after the page was closed. */
export interface RecordingLabel {
  readonly format: RecordingFormat;
  readonly template: string;
  /** A file for each person, or one for all. */
  readonly perUser: boolean;
  readonly host: string;
  readonly channel: string;
  readonly startedAtMs: number;
}

/** A file as it lies in the private folder of its recording. */
export interface StagedRecordingFile {
  readonly staged: string;
  /** Whose voice it is, in words. */
  readonly title: string;
}

export type RecorderWorkerMessage =
  | { readonly type: 'init'; readonly id: string; readonly format: RecordingFormat; readonly sampleRate: number }
  /** Frames count on the clock of the recording's audio context, here and below. */
  | { readonly type: 'start'; readonly startFrame: number; readonly label: RecordingLabel }
  /** The sound comes through `port`. */
  | { readonly type: 'track'; readonly key: string; readonly title: string; readonly port: MessagePort }
  /** Also after an error: what was written until then is finished. */
  | { readonly type: 'stop'; readonly endFrame: number }
  | { readonly type: 'abort' }
  /** In place of all others: makes files whole that a closed page has left behind. */
  | {
      readonly type: 'repair';
      readonly id: string;
      readonly format: RecordingFormat;
      readonly files: readonly StagedRecordingFile[];
    };

export type RecorderWorkerAnswer =
  | { readonly type: 'ready' }
  /** Nothing more is recorded. `quota`: the device is full. */
  | { readonly type: 'error'; readonly message: string; readonly quota: boolean }
  | { readonly type: 'stopped'; readonly files: readonly StagedRecordingFile[] };

export type RecordTapMessage =
  /** Samples, and the frame of the first. */
  { readonly f: number; readonly d: Float32Array } | { readonly done: true };

/** What the page tells the audio thread. */
export type RecordTapOrder = { readonly port: MessagePort } | { readonly flush: true };

export const RECORD_TAP = 'ostrel-record-tap';
