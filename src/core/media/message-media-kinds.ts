import { AUDIO_URL_PATTERN, IMAGE_URL_PATTERN, VIDEO_URL_PATTERN } from './media-url-patterns.ts';

export interface MessageMediaKinds {
  readonly hasImage: boolean;
  readonly hasVideo: boolean;
  readonly hasAudio: boolean;
  readonly hasUrl: boolean;
}

const KINDS = [
  ['image', IMAGE_URL_PATTERN],
  ['video', VIDEO_URL_PATTERN],
  ['audio', AUDIO_URL_PATTERN],
] as const;

/** The kinds of media in a message, for the search's media filter. `attachments` are the records of its imeta tags. */
export function messageMediaKinds(
  content: string,
  attachments: Iterable<{ readonly url: string; readonly mime?: string | undefined }>,
): MessageMediaKinds {
  const records = [...attachments];
  const found = new Set(KINDS.flatMap(([kind, pattern]) => (pattern.test(content) ? [kind] : [])));
  for (const { url, mime } of records) {
    const match = KINDS.find(([kind, pattern]) => mime?.startsWith(`${kind}/`) || pattern.test(url));
    if (match) found.add(match[0]);
  }
  return {
    hasImage: found.has('image'),
    hasVideo: found.has('video'),
    hasAudio: found.has('audio'),
    hasUrl: records.length > 0 || /https?:\/\/\S/i.test(content),
  };
}
