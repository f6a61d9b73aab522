// The type of a file, by its name, its declared type or its first bytes.

const MIME_BY_EXTENSION: Readonly<Record<string, string>> = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  avif: 'image/avif',
  mp4: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  qt: 'video/quicktime',
  avi: 'video/x-msvideo',
  mkv: 'video/x-matroska',
  flv: 'video/x-flv',
  mp3: 'audio/mpeg',
  mpga: 'audio/mpeg',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
  oga: 'audio/ogg',
  flac: 'audio/flac',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  opus: 'audio/opus',
  weba: 'audio/webm',
  xdc: 'application/vnd.webxdc+zip',
};

const MIME_BY_MODEL_EXTENSION: Readonly<Record<string, string>> = {
  glb: 'model/gltf-binary',
  gltf: 'model/gltf+json',
  stl: 'model/stl',
  obj: 'model/obj',
  ply: 'model/x-ply',
  '3mf': 'model/3mf',
  fbx: 'model/x-fbx',
  dae: 'model/vnd.collada+xml',
};

const EXTENSION_BY_MIME: Readonly<Record<string, string>> = {
  'image/jpeg': '.jpg',
  'image/png': '.png',
  'image/gif': '.gif',
  'image/webp': '.webp',
  'image/avif': '.avif',
  'image/heic': '.heic',
  'image/svg+xml': '.svg',
  'video/mp4': '.mp4',
  'video/webm': '.webm',
  'audio/mpeg': '.mp3',
  'audio/ogg': '.ogg',
};

export const WEBXDC_MIME = 'application/vnd.webxdc+zip';

export const isWebxdcMime = (mime: string | undefined): boolean =>
  [WEBXDC_MIME, 'application/x-webxdc'].includes(mime?.trim().toLowerCase() ?? '');

/** Takes a lower-case extension without the dot; extensions of 3D models work in any case. */
export const mimeFromExtension = (extension: string): string =>
  lookUp(MIME_BY_EXTENSION, extension) ?? modelMimeForExtension(extension) ?? 'application/octet-stream';

export const modelMimeForExtension = (extension: string): string | undefined =>
  lookUp(MIME_BY_MODEL_EXTENSION, extension.toLowerCase());

/** With the dot; empty for types without a known extension. */
export const mimeExtension = (mime: string): string =>
  lookUp(EXTENSION_BY_MIME, (mime.split(';', 1)[0] ?? '').trim().toLowerCase()) ?? '';

// Names come from strangers, so a key such as "constructor" must not find anything.
const lookUp = (table: Readonly<Record<string, string>>, key: string): string | undefined =>
  Object.hasOwn(table, key) ? table[key] : undefined;
