import type { SandboxFile } from '../answer-frame.ts';
import type { AppFiles } from './unpack-archive.ts';

const TYPES: Readonly<Record<string, string>> = {
  html: 'text/html',
  htm: 'text/html',
  css: 'text/css',
  js: 'application/javascript',
  mjs: 'application/javascript',
  json: 'application/json',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  svg: 'image/svg+xml',
  webp: 'image/webp',
  ico: 'image/x-icon',
  bmp: 'image/bmp',
  avif: 'image/avif',
  woff: 'font/woff',
  woff2: 'font/woff2',
  ttf: 'font/ttf',
  otf: 'font/otf',
  mp3: 'audio/mpeg',
  ogg: 'audio/ogg',
  wav: 'audio/wav',
  opus: 'audio/opus',
  weba: 'audio/webm',
  mp4: 'video/mp4',
  webm: 'video/webm',
  xml: 'application/xml',
  txt: 'text/plain',
  md: 'text/markdown',
  wasm: 'application/wasm',
  pdf: 'application/pdf',
  toml: 'application/toml',
};

/** The script that connects an app to its chat. It is inserted at the start of each HTML page. */
const BRIDGE = '/webxdc.js';

const encoder = new TextEncoder();

/**
 * The response for a path of the app's origin; undefined if there is no such file. Throws when the path is malformed.
 */
export function findAppFile(path: string, files: AppFiles | undefined, bridge: string): SandboxFile | undefined {
  if (path === BRIDGE) return { status: 200, contentType: 'application/javascript', body: encoder.encode(bridge) };
  if (!files) return { status: 503, contentType: 'text/plain', body: encoder.encode('Archive not loaded') };
  const name = path === '/' ? 'index.html' : decodeURIComponent(path.slice(1));
  const body = files.get(name);
  if (!body) return undefined;
  const contentType = typeOf(name);
  return { status: 200, contentType, body: contentType === 'text/html' ? withBridge(body) : body };
}

function typeOf(name: string): string {
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  return (name.includes('.') && Object.hasOwn(TYPES, extension) && TYPES[extension]) || 'application/octet-stream';
}

/**
 * Browsers move a script that precedes all other content into the head. Parsing the page to insert it there could take
 * long.
 */
function withBridge(page: Uint8Array): Uint8Array {
  const text = new TextDecoder().decode(page);
  const [doctype = ''] = /^\s*<!doctype\s[^>]*>/i.exec(text) ?? [];
  const start = doctype && '<!DOCTYPE html>\n';
  return encoder.encode(`${start}<script src="${BRIDGE}"></script>${text.slice(doctype.length)}`);
}
