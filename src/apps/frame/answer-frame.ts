// The page's side of a mini-app's frame: provides its files and executes its requests.
import { bytesToBase64 } from '#src/core/base64.ts';
import { createQueue } from '#src/core/create-queue.ts';
import { giveWay } from '#src/core/relay/in-slices.ts';
import { isRecord } from '#src/core/shapes.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { notify, parseQuestion, type PostRpc } from './rpc.ts';

export interface SandboxFile {
  readonly status: number;
  readonly contentType: string;
  readonly body: Uint8Array;
}

export interface SandboxHost {
  /** Sent with every file. */
  readonly csp: string;
  /** `path` is encoded as in an address. Undefined when there is no such file. */
  readonly resolveFile: (path: string) => SandboxFile | undefined;
  /** Executes a method of the app's API and returns its result. */
  readonly onRpc: (method: string, params: Readonly<Record<string, unknown>>, post: PostRpc) => unknown;
  /** Prepares the app. The frame waits for it, and continues even if it fails. */
  readonly onReady: () => Promise<void>;
  /** Called when the browser prevents the frame from running an app. */
  readonly onBlocked: () => void;
}

/** Divisible by three, so that the Base64 texts of the slices can be joined. */
const SLICE_BYTES = 786_432;

/** Limits concurrent requests, because an app could ask for more than the page has time or memory for. */
const inTurn = createQueue(4);

/** Answers one message from the frame with this origin. */
export async function answerFrame(data: unknown, origin: string, host: SandboxHost, post: PostRpc): Promise<void> {
  const question = parseQuestion(data);
  if (!question) return;
  const { id, method, params } = question;
  if (id === undefined) {
    if (method === 'blocked') host.onBlocked();
    if (method !== 'ready') return;
    await host.onReady().catch((error: unknown) => console.error('[SandboxFrame] onReady failed:', error));
    notify(post, 'init', { version: 1 });
    return;
  }
  try {
    const given = isRecord(params) ? params : {};
    const result =
      method === 'fetch' ? await inTurn(() => answerFetch(given, origin, host)) : await host.onRpc(method, given, post);
    post({ jsonrpc: '2.0', id, result: result ?? null });
  } catch (error) {
    const [code, message] = error instanceof FetchRefusal ? [error.code, error.message] : [-1, String(error)];
    post({ jsonrpc: '2.0', id, error: { code, message } });
  }
}

class FetchRefusal extends Error {
  readonly code: number;
  constructor(code: number, message: string) {
    super(message);
    this.code = code;
  }
}

async function answerFetch(
  { request }: Readonly<Record<string, unknown>>,
  origin: string,
  { csp, resolveFile }: SandboxHost,
) {
  const address = isRecord(request) ? request['url'] : undefined;
  if (typeof address !== 'string' || !address) throw new FetchRefusal(-32_001, 'Invalid request');
  const url = parseUrl(address);
  if (!url) throw new FetchRefusal(-32_003, 'Invalid URL');
  if (url.origin !== origin) throw new FetchRefusal(-32_003, 'Origin mismatch');
  await giveWay();
  const file = find(url.pathname, resolveFile);
  const policy = { 'Content-Security-Policy': csp };
  if (!file) {
    const headers = { 'Content-Type': 'text/plain', ...policy };
    return { status: 404, statusText: 'Not Found', headers, body: btoa('Not Found') };
  }
  const { body, contentType, status } = file;
  const length = contentType !== 'text/html' && { 'Content-Length': String(body.length) };
  const headers = { 'Content-Type': contentType, 'Cache-Control': 'no-cache', ...policy, ...length };
  return { status, statusText: 'OK', headers, body: await encode(body) };
}

function find(path: string, resolveFile: SandboxHost['resolveFile']): SandboxFile | undefined {
  try {
    return resolveFile(path);
  } catch (error) {
    throw new FetchRefusal(-32_002, String(error));
  }
}

/** Encodes in slices, because a large file would block the page. */
async function encode(bytes: Uint8Array): Promise<string> {
  const parts: string[] = [];
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    await giveWay();
    parts.push(bytesToBase64(bytes.subarray(start, start + SLICE_BYTES)));
  }
  return parts.join('');
}
