import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { esploraFetch, fetchBtcPrice, fetchFeeEstimates, fetchUtxos } from './explorer.ts';

type Reply = (path: string) => Response | Promise<Response>;

/** By host. Missing hosts are offline. */
let replies: Record<string, Reply>;
let asked: string[];
let count = 0;

/** Uses new hosts for each test, because failures of known ones are remembered. */
function explorers(...given: readonly Reply[]): string[] {
  return given.map((reply) => {
    const host = `explorer-${++count}.example`;
    replies[host] = reply;
    return `https://${host}/api/`;
  });
}

const hostsAsked = () => asked.splice(0).map((host) => Number(/\d+/.exec(host)![0]) - count);
const busy = () => new Response('', { status: 503 });
const json = (body: unknown) => () => Response.json(body);

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  replies = {};
  asked = [];
  vi.stubGlobal('fetch', async (address: string) => {
    const { hostname, pathname } = new URL(address);
    asked.push(hostname);
    const reply = replies[hostname];
    if (!reply) throw new TypeError('offline');
    return reply(pathname.replace('/api', ''));
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a failing explorer is asked last, for a longer time after each failure', async () => {
  let isBusy = true;
  const apis = explorers(() => (isBusy ? busy() : new Response('first')), json({}));
  const ask = async () => {
    await esploraFetch(apis, '/x');
    return hostsAsked();
  };
  expect([await ask(), await ask()]).toEqual([[-1, 0], [0]]);
  vi.advanceTimersByTime(30_000);
  expect(await ask()).toEqual([-1, 0]);
  vi.advanceTimersByTime(59_999);
  expect(await ask()).toEqual([0]);
  vi.advanceTimersByTime(1);
  isBusy = false;
  expect([await ask(), await ask()]).toEqual([[-1], [-1]]);
});

test('an explorer without a price does not count as failing', async () => {
  const apis = explorers(() => new Response('', { status: 404 }), json({ USD: 50_000 }));
  expect([await fetchBtcPrice(apis), await fetchBtcPrice(apis)]).toEqual([50_000, 50_000]);
  expect(hostsAsked()).toEqual([-1, 0, -1, 0]);
});

test('if all explorers fail, the error lists the answer of each', async () => {
  const apis = explorers(busy, () => Promise.reject(new TypeError('offline')));
  await expect(fetchUtxos('bc1', apis)).rejects.toThrow(/^All .* → HTTP 503; .* → offline$/);
  await expect(fetchUtxos('bc1', [])).rejects.toThrow('(none available)');
});

test('fetchFeeEstimates rounds fees up and limits them', async () => {
  const apis = explorers(json({ 1: 6_000, 3: 7.2, 6: 0.5 }));
  const fees = { fastestFee: 5_000, halfHourFee: 8, hourFee: 1, economyFee: 1 };
  expect(await fetchFeeEstimates(apis)).toEqual(fees);
});

test('a response that never ends is aborted after 30 seconds', async () => {
  vi.stubGlobal('fetch', async (_: string, { signal }: { readonly signal: AbortSignal }) => {
    const start = (body: ReadableStreamDefaultController) =>
      signal.addEventListener('abort', () => body.error(signal.reason));
    return new Response(new ReadableStream({ start }));
  });
  const reason = fetchUtxos('bc1', ['https://slow.example']).catch(String);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await reason).toContain('stopped answering');
});

test('an explorer that answers with a web page is skipped', async () => {
  const page = () => new Response('<!doctype html>', { headers: { 'Content-Type': 'text/html; charset=utf-8' } });
  expect(await fetchUtxos('bc1', explorers(page, json([])))).toEqual([]);
});
