import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { RECORDING_SETTINGS_KEY } from '#src/core/names/storage-keys.ts';
import { dropped, object, oneOf, text, valueOf } from '#src/core/shapes.ts';
import { RECORDING_FORMATS, type RecordingFormat } from '#src/media/recording/formats.ts';
import { DEFAULT_RECORDING_TEMPLATE } from '#src/media/recording/recording-names.ts';

export const RECORDING_MODES = ['multichannel', 'mixdown'] as const;
/** One file per person, or a single one for all. */
export type RecordingMode = (typeof RECORDING_MODES)[number];

/** The device's settings for recording. */
export interface RecordingSettings {
  readonly mode: RecordingMode;
  readonly format: RecordingFormat;
  /** The template for file names. */
  readonly template: string;
}

const settingsShape = object({
  mode: dropped(oneOf(...RECORDING_MODES)),
  format: dropped(oneOf(...RECORDING_FORMATS)),
  template: dropped(text),
});

export function loadRecordingSettings(): RecordingSettings {
  const {
    mode = 'multichannel',
    format = 'flac',
    template = DEFAULT_RECORDING_TEMPLATE,
  } = valueOf(settingsShape, readLocalObject(RECORDING_SETTINGS_KEY)) ?? {};
  return { mode, format, template };
}

export function saveRecordingSettings(settings: RecordingSettings): void {
  writeLocal(RECORDING_SETTINGS_KEY, JSON.stringify(settings));
}
