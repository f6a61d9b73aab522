// Self-hosted video servers with an API that lists a video's files.
import { isRecord } from '#src/core/shapes.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';

const PAGE =
  /^\/(?:w|videos\/watch|videos\/embed)\/([1-9A-HJ-NP-Za-km-z]{20,22}|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})\/?$/;

/** The API URL for the video on this page, if the page belongs to such a server. */
export function videoApiUrlOf({ href, origin, pathname, protocol }: URL): string | undefined {
  const [, id] = PAGE.exec(pathname) ?? [];
  return id && protocol === 'https:' && !isPrivateHost(href) ? `${origin}/api/v1/videos/${id}` : undefined;
}

export interface VideoFile {
  readonly fileUrl: string;
  readonly dim: string | undefined;
}

const GOOD_LINES = 720;

/** The best file that phones can still play smoothly, otherwise the smallest. */
export function pickVideoFile(answer: unknown): VideoFile | undefined {
  const files = [answer, ...itemsOf(answer, 'streamingPlaylists')].flatMap((list) => itemsOf(list, 'files'));
  const playable = files
    .flatMap((file) => {
      const { fileUrl, hasAudio, hasVideo, height, resolution, width } = file;
      const lines = isRecord(resolution) ? resolution['id'] : undefined;
      if (typeof fileUrl !== 'string' || !/^https:\/\/[^?#]+\.mp4(?:[?#]|$)/.test(fileUrl)) return [];
      if (typeof lines !== 'number' || !(lines > 0) || hasAudio === false || hasVideo === false) return [];
      return [{ fileUrl, lines, dim: width && height ? `${Number(width)}x${Number(height)}` : undefined }];
    })
    .filter(({ fileUrl }) => !isPrivateHost(fileUrl))
    .toSorted((a, b) => b.lines - a.lines);
  return playable.find(({ lines }) => lines <= GOOD_LINES) ?? playable.at(-1);
}

function itemsOf(value: unknown, name: string): Record<string, unknown>[] {
  const list = isRecord(value) ? value[name] : undefined;
  return Array.isArray(list) ? list.filter(isRecord) : [];
}
