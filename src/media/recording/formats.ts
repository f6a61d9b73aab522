// The file formats of recordings.

/** In the order of menus. */
export const RECORDING_FORMATS = ['flac', 'wav', 'opus', 'au'] as const;
export type RecordingFormat = (typeof RECORDING_FORMATS)[number];

export const RECORDING_FILE_EXTENSIONS: Readonly<Record<RecordingFormat, string>> = {
  flac: 'flac',
  wav: 'wav',
  opus: 'opus',
  au: 'au',
};
export const RECORDING_MIME_TYPES: Readonly<Record<RecordingFormat, string>> = {
  flac: 'audio/flac',
  wav: 'audio/wav',
  opus: 'audio/ogg',
  au: 'audio/basic',
};

export const OPUS_BITRATE = 96_000;
