import { expect, test, vi } from 'vitest';
import { answerFrame, type SandboxHost } from './answer-frame.ts';
import type { WebxdcRpcMessage } from './rpc.ts';

const ORIGIN = 'https://app.sandbox.example';
const csp = "default-src 'self'";
const policy = { 'Content-Security-Policy': csp };

async function ask(message: object): Promise<WebxdcRpcMessage[]> {
  const posted: WebxdcRpcMessage[] = [];
  const host: SandboxHost = {
    csp,
    resolveFile(path) {
      const name = decodeURIComponent(path);
      if (name === '/a b.html') return { status: 200, contentType: 'text/html', body: new Uint8Array(3) };
      return name === '/a.png' ? { status: 503, contentType: 'image/png', body: new Uint8Array(2) } : undefined;
    },
    onRpc(method, params) {
      if (method === 'fails') throw new Error('Method not found: fails');
      return params['value'];
    },
    onReady: () => Promise.reject(new Error('offline')),
    onBlocked: () => {},
  };
  await answerFrame({ jsonrpc: '2.0', ...message }, ORIGIN, host, (answer) => posted.push(answer));
  return posted;
}

const result = (value: unknown) => [{ jsonrpc: '2.0', id: 7, result: value }];
const error = (code: number, message: string) => [{ jsonrpc: '2.0', id: 7, error: { code, message } }];
const file = (url?: string) => ({ id: 7, method: 'fetch', params: { request: { url } } });

test.each([
  [
    'a page without Content-Length',
    file(`${ORIGIN}/a%20b.html?x#y`),
    result({
      status: 200,
      statusText: 'OK',
      headers: { 'Content-Type': 'text/html', 'Cache-Control': 'no-cache', ...policy },
      body: 'AAAA',
    }),
  ],
  [
    'a file with Content-Length',
    file(`${ORIGIN}/a.png`),
    result({
      status: 503,
      statusText: 'OK',
      headers: { 'Content-Type': 'image/png', 'Cache-Control': 'no-cache', 'Content-Length': '2', ...policy },
      body: 'AAA=',
    }),
  ],
  [
    'status 404 with the content policy for a missing file',
    file(`${ORIGIN}/nothing`),
    result({
      status: 404,
      statusText: 'Not Found',
      headers: { 'Content-Type': 'text/plain', ...policy },
      body: btoa('Not Found'),
    }),
  ],
  ['an error for a request without a URL', file(), error(-32_001, 'Invalid request')],
  ['an error for a relative URL', file('/a.png'), error(-32_003, 'Invalid URL')],
  [
    'an error for the URL of another app',
    file('https://other.sandbox.example/a.png'),
    error(-32_003, 'Origin mismatch'),
  ],
  ['an error for a malformed path', file(`${ORIGIN}/%ff`), error(-32_002, 'URIError: URI malformed')],
  ['the result of a method', { id: 7, method: 'm', params: { value: 1 } }, result(1)],
  ['null for a method without a result', { id: 7, method: 'm' }, result(null)],
  ['the error of a failed method', { id: 7, method: 'fails' }, error(-1, 'Error: Method not found: fails')],
  ['no reply to a response', { id: 7, result: 1 }, []],
  ['no reply to an unknown notification', { method: 'other' }, []],
])('answerFrame posts %s', async (_, message, answers) => expect(await ask(message)).toEqual(answers));

test('a ready frame is initialised although its app fails to load', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await ask({ method: 'ready' })).toEqual([{ jsonrpc: '2.0', method: 'init', params: { version: 1 } }]);
});
