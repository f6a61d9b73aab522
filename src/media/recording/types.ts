// The messages between page, audio thread and worker during a recording.
import type { RecordingFormat } from './formats.ts';

/** The data for the file names. Stored with the files, so that they can still be saved after the page was closed. */
export interface RecordingLabel {
  readonly format: RecordingFormat;
  readonly template: string;
  /** Whether there is a file for each person, or one for all. */
  readonly perUser: boolean;
  readonly host: string;
  readonly channel: string;
  readonly startedAtMs: number;
}

/** A file in the private folder of its recording. */
export interface StagedRecordingFile {
  readonly staged: string;
  /** Tells whose voice it is. */
  readonly title: string;
}

export type RecorderWorkerMessage =
  | { readonly type: 'init'; readonly id: string; readonly format: RecordingFormat; readonly sampleRate: number }
  /** Here and below, frames are counted by the clock of the recording's audio context. */
  | { readonly type: 'start'; readonly startFrame: number; readonly label: RecordingLabel }
  /** The sound arrives through `port`. */
  | { readonly type: 'track'; readonly key: string; readonly title: string; readonly port: MessagePort }
  /** Also works after an error: what was written before is finished. */
  | { readonly type: 'stop'; readonly endFrame: number }
  | { readonly type: 'abort' }
  /** Used instead of all others: repairs files that a closed page has left behind. */
  | {
      readonly type: 'repair';
      readonly id: string;
      readonly format: RecordingFormat;
      readonly files: readonly StagedRecordingFile[];
    };

export type RecorderWorkerAnswer =
  | { readonly type: 'ready' }
  /** Nothing more is recorded. `quota`: whether the device is full. */
  | { readonly type: 'error'; readonly message: string; readonly quota: boolean }
  | { readonly type: 'stopped'; readonly files: readonly StagedRecordingFile[] };

export type RecordTapMessage =
  /** `d` contains samples, and `f` is the frame of the first one. */
  { readonly f: number; readonly d: Float32Array } | { readonly done: true };

/** Messages from the page to the audio thread. */
export type RecordTapOrder = { readonly port: MessagePort } | { readonly flush: true };

export const RECORD_TAP = 'ostrel-record-tap';
