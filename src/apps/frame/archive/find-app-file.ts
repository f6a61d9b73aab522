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

/** The script through which an app reaches its chat. It stands first in each of its pages. */
const BRIDGE = '/webxdc.js';

const encoder = new TextEncoder();

/** What an app gets at this path of its origin; nothing when it has no such file. Throws when the path is malformed. */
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

/** Browsers put a script that stands before everything into the head. Reading the page for that could take long. */
function withBridge(page: Uint8Array): Uint8Array {
  const text = new TextDecoder().decode(page);
  const [doctype = ''] = /^\s*<!doctype\s[^>]*>/i.exec(text) ?? [];
  const start = doctype && '<!DOCTYPE html>\n';
  return encoder.encode(`${start}<script src="${BRIDGE}"></script>${text.slice(doctype.length)}`);
}
