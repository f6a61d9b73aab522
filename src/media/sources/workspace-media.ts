// Workspace servers return files only for signed requests, so image elements can't load them directly.
import { bytesToBase64 } from '#src/core/base64.ts';
import { nowMs, steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { REVOKE_DELAY_MS } from '#src/core/media/media-cache.ts';
import { safeBlobType } from '#src/core/media/safe-blob-type.ts';
import { abortable } from '#src/core/relay/abortable.ts';
import { Listeners } from '#src/core/listeners.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { registerVelkMedia } from '#src/shell/ui/people/velk-media.ts';

const MEDIA_PATH = /^\/media\/[0-9a-f]{64}(?:\.thumb)?(?:\.[a-z0-9]+)?$/i;
const AUTHORIZATION_KIND = 24_242;
const LIFETIME_MS = 3_600_000;
const REUSED_MS = 1_800_000;
const TIMEOUT_MS = 60_000;
const BUDGET_BYTES = 96 * 2 ** 20;

/** Including ports. Hosts are never removed. */
const hosts = new Set<string>();
const hostsChanged = new Listeners();

export function markVelkHost(relayUrl: string): void {
  const host = parseUrl(relayUrl)?.host;
  if (!host || hosts.has(host)) return;
  hosts.add(host);
  hostsChanged.notify();
}

function isVelkMediaUrl(address: string): boolean {
  const url = parseUrl(address);
  return url !== undefined && hosts.has(url.host) && MEDIA_PATH.test(url.pathname);
}

interface Service {
  readonly signer: Signer;
  readonly stop: Release;
  users: number;
}

let running: Service | undefined;

/** Makes the account's files on workspace servers available until it is released. All callers share them. */
export function startWorkspaceMedia(signer: Signer): Release {
  const service = running?.signer === signer ? running : { signer, stop: serveFiles(signer), users: 0 };
  running = service;
  service.users++;
  return () => {
    if (--service.users > 0) return;
    service.stop();
    if (running === service) running = undefined;
  };
}

function serveFiles(signer: Signer): Release {
  const files = createSignedFiles(signer);
  const unregister = registerVelkMedia({
    isVelkMediaUrl,
    fetchVelkMedia: files.load,
    subscribeVelkHosts: (listener) => hostsChanged.subscribe(listener),
  });
  return () => {
    unregister();
    files.clear();
  };
}

interface SignedFile {
  readonly objectUrl: Promise<string>;
  readonly ending: AbortController;
  waiting: number;
  opened?: { readonly url: string; readonly bytes: number };
}

function createSignedFiles(signer: Signer) {
  const headers = new Map<string, { readonly header: Promise<string>; readonly signedMs: number }>();
  /** Least recently used first. */
  const files = new Map<string, SignedFile>();

  const headerFor = (host: string): Promise<string> => {
    const known = headers.get(host);
    if (known && steadyMs() - known.signedMs < REUSED_MS) return known.header;
    const header = signForReading(signer, host);
    headers.set(host, { header, signedMs: steadyMs() });
    header.catch(() => headers.delete(host)); // The next file asks the signer again.
    return header;
  };
  const download = async (url: string, signal: AbortSignal): Promise<Blob> => {
    const host = parseUrl(url)?.host ?? '';
    const ask = async (header: Promise<string>) => fetch(url, { headers: { Authorization: await header }, signal });
    const header = headerFor(host);
    let response = await ask(header);
    if (response.status === 401 || response.status === 403) {
      // Many files can be refused at once, and share one new signature.
      if (headers.get(host)?.header === header) headers.delete(host);
      response = await ask(headerFor(host));
    }
    if (!response.ok) throw new Error(`The workspace server answered ${response.status}`);
    return response.blob();
  };
  const start = (url: string): SignedFile => {
    const ending = new AbortController();
    const open = async () => {
      const blob = await download(url, AbortSignal.any([ending.signal, AbortSignal.timeout(TIMEOUT_MS)]));
      ending.signal.throwIfAborted();
      file.opened = {
        url: URL.createObjectURL(blob.slice(0, blob.size, safeBlobType(blob.type))),
        bytes: blob.size,
      };
      makeRoom(url);
      return file.opened.url;
    };
    const file: SignedFile = { objectUrl: Promise.resolve().then(open), ending, waiting: 0 };
    file.objectUrl.catch(() => files.get(url) === file && files.delete(url));
    return file;
  };
  const makeRoom = (newest: string) => {
    let total = [...files.values()].reduce((sum, { opened }) => sum + (opened?.bytes ?? 0), 0);
    for (const [url, { opened }] of files) {
      if (total <= BUDGET_BYTES) return;
      if (url === newest || !opened) continue;
      files.delete(url);
      total -= opened.bytes;
      setTimeout(() => URL.revokeObjectURL(opened.url), REVOKE_DELAY_MS);
    }
  };
  return {
    /** All requests for a file share one download. It is cancelled when the last of them is. */
    load: async (url: string, signal: AbortSignal): Promise<string> => {
      const file = files.get(url) ?? start(url);
      files.delete(url);
      files.set(url, file);
      file.waiting++;
      try {
        return await abortable(file.objectUrl, signal);
      } finally {
        if (--file.waiting === 0 && !file.opened) {
          if (files.get(url) === file) files.delete(url);
          file.ending.abort();
        }
      }
    },
    clear() {
      for (const { ending, opened } of files.values()) {
        ending.abort();
        if (opened) URL.revokeObjectURL(opened.url);
      }
      files.clear();
      headers.clear();
    },
  };
}

async function signForReading(signer: Signer, host: string): Promise<string> {
  const now = nowMs();
  const event = await signer.signEvent({
    kind: AUTHORIZATION_KIND,
    content: 'Get media',
    created_at: Math.floor(now / 1000),
    tags: [
      ['t', 'get'],
      ['server', host],
      ['expiration', String(Math.floor((now + LIFETIME_MS) / 1000))],
    ],
  });
  return `Nostr ${bytesToBase64(new TextEncoder().encode(JSON.stringify(event)))}`;
}
