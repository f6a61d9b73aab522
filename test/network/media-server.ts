// A Blossom media server in memory. It supports downloads by hash (BUD-01), uploads, lists and deletions (BUD-02),
// mirroring (BUD-04), and checks before an upload (BUD-06).
import { createHash } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer, json } from 'node:stream/consumers';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { hasValidSignature, isEvent } from './relay-frames.ts';

/**
 * The handle acts on the running server directly, without HTTP. Requests read the refusal and the
 * fault as they are handled, so both can be switched between two requests. `put` ignores both.
 */
export interface MediaServer {
  readonly url: string;
  /** Stores a file without an authorization, and returns its URL. */
  put(bytes: Uint8Array, type: string, owner: string): string;
  /** Refuses all uploads with this answer. Without an argument, uploads work again. */
  refuseUploads(refusal?: { readonly status: number; readonly reason: string }): void;
  /** Adds a fault. Without an argument, the server works correctly again. */
  misbehave(fault?: MediaFault): void;
  close(): Promise<void>;
}

export type MediaFault =
  /** Closes the connection during an upload. */
  | 'cuts uploads'
  /** Stores uploads but never answers. */
  | 'answers no upload'
  /** Stores other bytes than it receives, like servers that compress pictures. */
  | 'stores another file'
  /** Returns other bytes than those requested. */
  | 'serves another file';

/**
 * An entry of the map in `startMediaServer`, stored under its own hash. After the first upload
 * only `owners` changes.
 */
interface Blob {
  readonly hash: string;
  readonly bytes: Uint8Array;
  readonly type: string;
  readonly uploadedSecs: number;
  /** Everybody who has uploaded the file. It is deleted when all of them have deleted it. */
  readonly owners: Set<string>;
}

/**
 * Thrown at any depth below `answer` to end a request: the status becomes the HTTP status, and the
 * message becomes both the `X-Reason` header and the body.
 */
class Refusal extends Error {
  readonly status: number;
  constructor(status: number, reason: string) {
    super(reason);
    this.status = status;
  }
}

const AUTHORIZATION_KIND = 24_242;
const MIRROR_TIMEOUT_MS = 30_000;
const OTHER_BYTES = Buffer.from('something else');
/**
 * A type that isn't listed gets a URL without an extension. Downloads still work, because the
 * server reads only the hash from the path.
 */
const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/webp': '.webp',
  'image/gif': '.gif',
  'image/svg+xml': '.svg',
  'video/mp4': '.mp4',
  'video/webm': '.webm',
  'audio/mpeg': '.mp3',
  'application/vnd.webxdc+zip': '.xdc',
};

/** Uses a free port if none is given. */
export async function startMediaServer({ port = 0 }: { readonly port?: number } = {}): Promise<MediaServer> {
  const blobs = new Map<string, Blob>();
  let uploadRefusal: Refusal | undefined;
  let fault: MediaFault | undefined;
  const server = createServer((request, response) => {
    // `answer` is async, so whatever it throws arrives here as a rejection. Without this handler
    // the client would wait for an answer that never comes. Errors other than `Refusal` become
    // 500.
    answer(request, response).catch((error: unknown) => {
      const status = error instanceof Refusal ? error.status : 500;
      const reason = error instanceof Error ? error.message : 'failed';
      response.writeHead(status, { 'X-Reason': reason, 'Content-Type': 'text/plain' }).end(reason);
    });
  });
  // Resolves once the server listens and rejects if it can't, for example because the port is
  // taken. The next line depends on this order: with port 0 the real port is known only after
  // listening.
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve));
  const host = `localhost:${(server.address() as AddressInfo).port}`;

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // These headers are set before any branch, so refusals and preflight answers carry them too.
    // Without them, a page from another origin couldn't read the reason for a refusal.
    response.setHeader('Access-Control-Allow-Origin', '*');
    response.setHeader('Access-Control-Allow-Methods', 'GET, HEAD, PUT, DELETE');
    response.setHeader('Access-Control-Allow-Headers', 'Authorization, *');
    response.setHeader('Access-Control-Expose-Headers', '*');
    response.setHeader('Cross-Origin-Resource-Policy', 'cross-origin');
    const { pathname } = new URL(request.url ?? '/', `http://${host}`);
    const [, folder = '', name = ''] = pathname.split('/');
    // The 64 digits must be followed by a dot or the end. `<hash>.png` therefore yields the hash,
    // while 65 digits yield undefined and end in the 404 below.
    const hash = /^[0-9a-f]{64}(?=$|\.)/.exec(folder)?.[0];
    switch (`${request.method} ${hash ? 'hash' : folder}`) {
      case 'HEAD upload':
        // This check needs no authorization; it only reports whether uploads are refused at the
        // moment.
        if (uploadRefusal) throw uploadRefusal;
        response.end();
        return;
      case 'PUT upload': {
        if (fault === 'cuts uploads') {
          // Waits for the first chunk, so that the connection breaks while the body is being sent
          // and not before.
          request.once('data', () => request.destroy());
          return;
        }
        const bytes = await buffer(request);
        if (fault === 'answers no upload') return;
        const type = request.headers['content-type'] ?? 'application/octet-stream';
        // Runs under the fault 'stores another file' as well, so the request is still checked
        // first. The real file is then stored too, but the answer describes the other bytes with
        // their own hash.
        const blob = upload(request, bytes, type);
        sendJson(response, describe(fault === 'stores another file' ? store(OTHER_BYTES, type, 'nobody') : blob));
        return;
      }
      case 'PUT mirror': {
        const { url } = (await json(request)) as { readonly url: string };
        const source = await fetch(url, { signal: AbortSignal.timeout(MIRROR_TIMEOUT_MS) });
        // Only an answer with an error status becomes 502. A failed connection or the timeout
        // makes `fetch` itself reject, which ends as 500.
        if (!source.ok) throw new Refusal(502, `${url} answered ${source.status}`);
        const type = source.headers.get('content-type') ?? 'application/octet-stream';
        // The authorization can be checked only after the download, because it names a hash that
        // must be computed from the bytes.
        sendJson(response, describe(upload(request, await source.bytes(), type)));
        return;
      }
      case 'GET list': {
        const owned = [...blobs.values()].filter(({ owners }) => owners.has(name));
        // Newest first. The sort is stable, so files stored within the same second keep the order
        // of their first upload.
        sendJson(response, owned.toSorted((a, b) => b.uploadedSecs - a.uploadedSecs).map(describe));
        return;
      }
      case 'GET hash':
      case 'HEAD hash': {
        const blob = findBlob(hash);
        // The fault changes a copy, so the stored file is intact once the fault is cleared. Size
        // and ranges then follow the replaced bytes.
        sendBlob(request, response, fault === 'serves another file' ? { ...blob, bytes: OTHER_BYTES } : blob);
        return;
      }
      case 'DELETE hash': {
        // The lookup comes before the authorization, so an unknown hash gets 404 whatever the
        // header contains.
        const blob = findBlob(hash);
        const owner = authorize(request, 'delete', blob.hash);
        // `delete` on a set returns false if the key wasn't in it, so one call both checks and
        // removes the owner.
        if (!blob.owners.delete(owner)) throw new Refusal(403, 'Only who uploaded a file can delete it');
        if (blob.owners.size === 0) blobs.delete(blob.hash);
        response.writeHead(204).end();
        return;
      }
      default:
        // Browsers send a preflight request (OPTIONS) first. The headers above answer it.
        response.writeHead(request.method === 'OPTIONS' ? 204 : 404).end();
    }
  }

  function findBlob(hash = ''): Blob {
    const blob = blobs.get(hash);
    if (!blob) throw new Refusal(404, 'No such file');
    return blob;
  }

  function upload(request: IncomingMessage, bytes: Uint8Array, type: string): Blob {
    // Comes before the authorization, so while uploads are refused, even a request with a bad
    // header gets the refusal's status and not 401.
    if (uploadRefusal) throw uploadRefusal;
    // `authorize` runs before `store` is entered, so a rejected request leaves the map untouched.
    // The signer becomes the owner.
    return store(bytes, type, authorize(request, 'upload', sha256(bytes)));
  }

  function store(bytes: Uint8Array, type: string, owner: string): Blob {
    const hash = sha256(bytes);
    const known = blobs.get(hash);
    // The same bytes are kept once. A later upload adds its owner, but the first type and time
    // stay: bytes first sent as `image/png` keep the `.png` URL when they come again as
    // `image/jpeg`.
    known?.owners.add(owner);
    const blob = known ?? { hash, bytes, type, uploadedSecs: nowSecs(), owners: new Set([owner]) };
    blobs.set(hash, blob);
    return blob;
  }

  /** Returns the public key that signed the authorization for this action on this file. Throws if it isn't valid. */
  function authorize(request: IncomingMessage, action: string, hash: string): string {
    const event = parseAuthorization(request.headers.authorization);
    // Returns the values of all tags with this name, so an authorization that lists several files
    // or actions is valid for each of them.
    const valuesOf = (name: string) => event?.tags.filter((tag) => tag[0] === name).map((tag) => tag[1]) ?? [];
    const servers = valuesOf('server');
    if (!event || event.kind !== AUTHORIZATION_KIND) throw new Refusal(401, 'An authorization event is missing');
    if (!valuesOf('t').includes(action)) throw new Refusal(401, `The authorization is not for ${action}`);
    if (!valuesOf('x').includes(hash)) throw new Refusal(401, 'The authorization is for another file');
    // Without an `expiration` tag the value is NaN, and every comparison with NaN is false. The
    // negated form rejects that case; `<=` would let it pass.
    if (!(Number(valuesOf('expiration')[0]) > nowSecs())) throw new Refusal(401, 'The authorization has expired');
    // Without a `server` tag the authorization counts for any server. Otherwise one tag must equal
    // the host with its port, such as `localhost:3003`, or just `localhost`.
    if (servers.length > 0 && !servers.some((server) => server === host || server === 'localhost')) {
      throw new Refusal(401, 'The authorization is for another server');
    }
    // The public key may be returned only after this check, since until then anybody could have
    // written it into the event.
    if (!hasValidSignature(event)) throw new Refusal(401, 'The authorization has a wrong id or signature');
    return event.pubkey;
  }

  const urlOf = ({ hash, type }: Blob): string => `http://${host}/${hash}${EXTENSIONS[type] ?? ''}`;

  const describe = (blob: Blob) => ({
    url: urlOf(blob),
    sha256: blob.hash,
    size: blob.bytes.length,
    type: blob.type,
    uploaded: blob.uploadedSecs,
  });

  return {
    url: `http://${host}`,
    put: (bytes, type, owner) => urlOf(store(bytes, type, owner)),
    refuseUploads: (refusal) => {
      // Without an argument this stores undefined, which lifts the refusal.
      uploadRefusal = refusal && new Refusal(refusal.status, refusal.reason);
    },
    misbehave: (next) => {
      fault = next;
    },
    close: async () => {
      // `server.close` waits for open connections, and an upload left without an answer would hold
      // it up, so they are dropped first.
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

const nowSecs = (): number => Math.floor(Date.now() / 1000);

const sha256 = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex');

/**
 * Gives undefined for a missing header, another scheme, broken JSON or a value that isn't an
 * event. It doesn't check the signature; `authorize` does that.
 */
export function parseAuthorization(header = ''): NostrEvent | undefined {
  const [, encoded = ''] = /^Nostr (.+)$/.exec(header) ?? [];
  try {
    // Node's `base64` decoder also accepts the URL-safe alphabet, so clients may use either form.
    const event: unknown = JSON.parse(Buffer.from(encoded, 'base64').toString());
    return isEvent(event) ? event : undefined;
  } catch {
    return undefined;
  }
}

function sendJson(response: ServerResponse, value: unknown): void {
  response.setHeader('Content-Type', 'application/json');
  response.end(JSON.stringify(value));
}

/** Media players request parts of a file: `bytes=0-99`, `bytes=100-`, or the last 100 bytes with `bytes=-100`. */
function sendBlob(request: IncomingMessage, response: ServerResponse, { bytes, type }: Blob): void {
  const size = bytes.length;
  // A header in another form, such as a list of ranges, leaves `range` undefined, and the whole
  // file is sent with status 200.
  const [range, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(request.headers.range ?? '') ?? [];
  // Without a first number, the last one is a length counted from the end: `bytes=-2` of 10 bytes
  // starts at 8. A length beyond the size starts at 0.
  const start = first === '' ? Math.max(0, size - Number(last)) : Number(first);
  // The end is exclusive here but inclusive in the header: `bytes=2-4` gives 2 and 5, so three
  // bytes. The answer subtracts the one again.
  const end = first === '' || last === '' ? size : Math.min(size, Number(last) + 1);
  response.setHeader('Accept-Ranges', 'bytes');
  response.setHeader('Content-Type', type);
  if (range !== undefined && range !== 'bytes=-') {
    // Covers a start behind the end of the file, a reversed range such as `bytes=4-2` (4 and 3),
    // and any range of an empty file.
    if (start >= end) {
      response.writeHead(416, { 'Content-Range': `bytes */${size}` }).end();
      return;
    }
    response.writeHead(206, { 'Content-Range': `bytes ${start}-${end - 1}/${size}`, 'Content-Length': end - start });
    response.end(request.method === 'HEAD' ? undefined : bytes.subarray(start, end));
    return;
  }
  response.writeHead(200, { 'Content-Length': size });
  response.end(request.method === 'HEAD' ? undefined : bytes);
}
