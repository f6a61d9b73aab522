// A file is uploaded to all of the account's media servers at once. One of them provides its URL, the others keep
// copies.
import { deviceMs, nowMs, sleep } from '#src/core/clock.ts';
import { bytesToBase64 } from '#src/core/base64.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { sha256OfBlob } from '#src/core/media/blob-hash.ts';
import {
  BlossomRequestError,
  finishBlobUrl,
  publicBlobUrl,
  readBlossomUploadReply,
  type BlossomUploadTags,
} from './blossom-reply.ts';
import { dropOwedCopy, oweCopy, type OwedCopy } from './owed-copies.ts';

const AUTHORIZATION_KIND = 24_242;
const BASE_TIMEOUT_MS = 30_000;
/** Slower uploads time out. */
const MIN_BYTES_PER_SECOND = 51_200;
const RETRY_DELAY_MS = 1_000;
const MIN_GRACE_MS = 5_000;
const MIRROR_TIMEOUT_MS = 30_000;
/** 30 days. A server that was down during an upload is asked for this long to fetch a copy. */
export const OWED_FOR_MS = 2_592_000_000;

export interface BlossomUploadOptions {
  /** Its URL is used if it answers soon enough. */
  readonly preferred?: string | undefined;
  readonly signal?: AbortSignal | undefined;
  /** Until when the servers should keep the file, in Unix seconds. */
  readonly expiration?: number | undefined;
  /** Of the file, if it is already known. */
  readonly hash?: string | undefined;
  /** Rejects servers that compress or clean the file. That would ruin any encrypted one. */
  readonly mustStayAsItIs?: boolean | undefined;
}

export const uploadTimeoutMs = (bytes: number): number =>
  BASE_TIMEOUT_MS + Math.ceil((bytes / MIN_BYTES_PER_SECOND) * 1000);

/** If no server has accepted the file, rejects with the errors of all. */
export async function uploadToBlossom(
  file: File,
  servers: readonly string[],
  signer: Signer,
  { preferred, signal, expiration, mustStayAsItIs, ...known }: BlossomUploadOptions = {},
): Promise<BlossomUploadTags> {
  const hash = known.hash ?? (await sha256OfBlob(file));
  const timeoutMs = uploadTimeoutMs(file.size);
  const authorization = await authorize(signer, 'upload', `Upload ${file.name}`, [hash], 2 * timeoutMs + 60_000);
  signal?.throwIfAborted();

  const upload = async (server: string): Promise<BlossomUploadTags> => {
    const response = await fetchWithExpirationHeader(
      new URL('/upload', server),
      {
        method: 'PUT',
        body: file,
        headers: { authorization, 'content-type': file.type, 'x-sha-256': hash },
        signal: anySignal(signal, AbortSignal.timeout(timeoutMs)),
      },
      expiration,
    );
    const reply = await readBlossomUploadReply(response, hash);
    const stored = reply.find(([key]) => key === 'x')?.[1];
    if (mustStayAsItIs && stored && stored.toLowerCase() !== hash)
      throw new Error('The server has stored another file');
    return finishBlobUrl(reply, file.name, server);
  };
  const taken = new Map<string, BlossomUploadTags>();
  const attempts = servers.map(async (server) => {
    const tags = await (server === preferred ? tryTwice(() => upload(server), signal) : upload(server));
    taken.set(server, tags);
    return { server, tags };
  });
  const winner = await chooseWinner(attempts, preferred, attempts[servers.indexOf(preferred ?? '')]);
  signal?.throwIfAborted();

  const url = winner.tags[0]?.[1] ?? '';
  const copies = servers.flatMap((server) => taken.get(server)?.[0]?.[1] ?? []).filter((copy) => copy !== url);
  servers.forEach((server, index) => {
    if (taken.has(server)) return;
    attempts[index]?.catch((error: unknown) => {
      if (isRefusal(error) || signal?.aborted) return;
      copyLater({ url, hash, server, expiration }, signer).catch(() => {}); // The file has a URL already.
    });
  });
  return [...winner.tags, ...[...new Set(copies)].map((copy): [string, string] => ['fallback', copy])];
}

interface Upload {
  readonly server: string;
  readonly tags: BlossomUploadTags;
}

/** The first server to succeed, but the preferred one gets some time to catch up. */
async function chooseWinner(
  attempts: readonly Promise<Upload>[],
  preferred: string | undefined,
  own: Promise<Upload> | undefined,
): Promise<Upload> {
  const startedMs = performance.now();
  const first = await Promise.any(attempts).catch(({ errors }: AggregateError) => {
    // Leaves out the browser's own message, which means nothing to users. Callers have better ones.
    throw new AggregateError(errors);
  });
  if (!own || first.server === preferred) return first;
  const graceMs = Math.max(MIN_GRACE_MS, (performance.now() - startedMs) / 2);
  return (await Promise.race([own.catch(() => undefined), sleep(graceMs).then(() => undefined)])) ?? first;
}

async function tryTwice<Result>(attempt: () => Promise<Result>, signal: AbortSignal | undefined): Promise<Result> {
  try {
    return await attempt();
  } catch (error) {
    if (signal?.aborted || isRefusal(error)) throw error;
    await sleep(RETRY_DELAY_MS, signal);
    signal?.throwIfAborted();
    return attempt();
  }
}

const TOO_MANY_REQUESTS = 429;

/** The server has understood the request, but doesn't want the file. */
export const isRefusal = (error: unknown): boolean =>
  error instanceof BlossomRequestError && error.status < 500 && error.status !== TOO_MANY_REQUESTS;

type Mirror = Pick<OwedCopy, 'expiration' | 'hash' | 'server' | 'url'>;

/** Asks the server to fetch a copy of the file itself. If it is still down, it is asked again later. */
async function copyLater(mirror: Mirror, signer: Signer): Promise<void> {
  const event = await signAuthorization(signer, 'upload', 'Mirror a file', [mirror.hash], OWED_FOR_MS);
  const now = deviceMs();
  const progress = { sinceMs: now, attempts: 0, dueMs: now + MIRROR_TIMEOUT_MS };
  const copy = { ...mirror, ...progress, pubkey: event.pubkey, authorization: headerOf(event) };
  oweCopy(copy); // The page may close before the server has answered.
  try {
    await askForMirror(copy);
  } catch (error) {
    if (!isRefusal(error)) return;
  }
  dropOwedCopy(copy);
}

/** Resolves to the URL of the copy. */
export async function askForMirror({
  authorization,
  expiration,
  hash,
  server,
  url,
}: Mirror & Pick<OwedCopy, 'authorization'>): Promise<string> {
  const headers = { authorization, 'content-type': 'application/json' };
  const response = await fetchWithExpirationHeader(
    new URL('/mirror', server),
    { method: 'PUT', body: JSON.stringify({ url }), headers, signal: AbortSignal.timeout(MIRROR_TIMEOUT_MS) },
    expiration,
  );
  return publicBlobUrl((await readBlossomUploadReply(response, hash))[0]?.[1] ?? '', server);
}

/** For each server, a promise for the URL of its copy. */
export async function askForMirrors(
  url: string,
  hash: string,
  servers: readonly string[],
  signer: Signer,
): Promise<Promise<string>[]> {
  const authorization = await authorize(signer, 'upload', 'Mirror a file', [hash], 2 * MIRROR_TIMEOUT_MS);
  return servers.map(async (server) => askForMirror({ server, url, hash, authorization }));
}

/** Authorises media servers to act for the account. `hashes`: the files. `server`: the only host that may use it. */
export const authorize = async (...request: Parameters<typeof signAuthorization>): Promise<string> =>
  headerOf(await signAuthorization(...request));

function signAuthorization(
  signer: Signer,
  action: string,
  content: string,
  hashes: readonly string[],
  lifetimeMs: number,
  server?: string,
): Promise<NostrEvent> {
  const now = nowMs();
  return signer.signEvent({
    kind: AUTHORIZATION_KIND,
    content,
    created_at: Math.floor(now / 1000),
    tags: [
      ['t', action],
      ['expiration', String(Math.floor((now + lifetimeMs) / 1000))],
      ...(server ? [['server', server]] : []),
      ...hashes.map((hash) => ['x', hash]),
    ],
  });
}

function headerOf(event: NostrEvent): string {
  const encoded = bytesToBase64(new TextEncoder().encode(JSON.stringify(event)));
  return `Nostr ${encoded.replaceAll('+', '-').replaceAll('/', '_')}`;
}

/** Some servers don't let websites send this header. Then the file is uploaded without an expiry date. */
async function fetchWithExpirationHeader(url: URL, init: RequestInit, expiration?: number): Promise<Response> {
  if (expiration === undefined) return fetch(url, init);
  try {
    const headers = new Headers(init.headers);
    headers.set('x-expiration', String(Math.floor(expiration)));
    return await fetch(url, { ...init, headers });
  } catch (error) {
    if (!(error instanceof TypeError) || init.signal?.aborted) throw error;
    return fetch(url, init);
  }
}

const anySignal = (signal: AbortSignal | undefined, other: AbortSignal): AbortSignal =>
  signal ? AbortSignal.any([signal, other]) : other;
