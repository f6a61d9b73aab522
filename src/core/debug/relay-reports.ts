// For developers: finds wasteful relay traffic. Silent until the `debugNostr` flag in local storage is "1" or "true".
import { deviceMs } from '../clock.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { Release } from '../contracts/release.ts';
import { readLocal } from '../local-storage.ts';
import { DEBUG_NOSTR_KEY } from '../names/storage-keys.ts';
import { describeFilters, reqSignature } from '../relay/describe-filters.ts';

interface ReqLogEntry {
  readonly n: number;
  /** Milliseconds since 1970, by the device's clock. */
  readonly t: number;
  /** What sent it: the pool, a search, one relay or a group. */
  readonly via: string;
  readonly relays: readonly string[];
  readonly filters: readonly NostrFilter[];
  readonly desc: string;
  readonly sig: string;
}

interface RelayOpenEntry {
  readonly n: number;
  readonly t: number;
  readonly url: string;
  /** The place in the code that wanted the relay. */
  readonly origin: string;
  readonly stack: string;
}

const FLAG_MS = 1_000;
const TAG = 'font-weight: bold; color: ';
const GREY = 'font-weight: normal; color: grey';

const requests: ReqLogEntry[] = [];
const requestCounts = new Map<string, number>();
const opens: RelayOpenEntry[] = [];
let sequence = 0;
let flag = { isOn: false, readMs: -Infinity };

export function isNostrDebugOn(): boolean {
  const value = readLocal(DEBUG_NOSTR_KEY);
  return value === '1' || value === 'true';
}

/** Busy paths ask this one, which reads the storage once a second. */
function isLogging(): boolean {
  const nowMs = deviceMs();
  if (Math.abs(nowMs - flag.readMs) >= FLAG_MS) flag = { isOn: isNostrDebugOn(), readMs: nowMs };
  return flag.isOn;
}

export function logRelayReq(relays: readonly string[], filters: readonly NostrFilter[], via: string): void {
  if (!isLogging()) return;
  const sig = reqSignature(relays, filters);
  const desc = describeFilters(filters);
  const count = (requestCounts.get(sig) ?? 0) + 1;
  requestCounts.set(sig, count);
  sequence++;
  requests.push({ n: sequence, t: deviceMs(), via, relays, filters, desc, sig });
  const flags = [count > 1 && `⟳x${count} DUPLICATE`, relays.length === 0 && '⚠ 0 RELAYS (dead query)'].filter(Boolean);
  const suffix = flags.length > 0 ? ` — ${flags.join(', ')}` : '';
  console.groupCollapsed(
    '%c%s%c%s%c%s%c%s',
    `${TAG}dodgerblue`,
    `[nostr REQ #${sequence}]`,
    '',
    ` ${via} → ${relays.length} relay(s)  `,
    GREY,
    desc,
    suffix && `${TAG}orange`,
    suffix,
  );
  console.log('relays:', relays);
  console.log('raw filters:', filters);
  console.groupEnd();
}

export function logRelayEvent(relays: readonly string[], event: NostrEvent): void {
  if (!isLogging()) return;
  sequence++;
  const line = ` kind ${event.kind} → ${relays.length} relay(s)`;
  const tag = `[nostr EVENT #${sequence}]`;
  console.log('%c%s%c%s', `${TAG}seagreen`, tag, '', line, { id: event.id.slice(0, 8), relays });
}

export function logRelayOpen(url: string): void {
  if (!isNostrDebugOn()) return;
  const stack = new Error('relay opened here').stack ?? '';
  const frames = stack
    .split('\n')
    .slice(1)
    .map((frame) => frame.trim())
    .filter((frame) => !/logRelayOpen|node_modules/.test(frame));
  const origin = frames.find((frame) => !/NostrProvider|RelayPool/.test(frame)) ?? frames[0] ?? '(no stack)';
  const entry = { n: opens.length + 1, t: deviceMs(), url, origin, stack };
  opens.push(entry);
  console.groupCollapsed('%c%s%c%s%c%s', `${TAG}purple`, `[nostr OPEN #${entry.n}]`, '', ` ${url}  `, GREY, origin);
  console.log(stack);
  console.groupEnd();
}

export function printNostrReport(): void {
  if (requests.length === 0) {
    console.log('[nostr report] no REQs recorded yet');
    return;
  }
  const repeated = [...requestCounts.values()].filter((count) => count > 1);
  const wasted = repeated.reduce((sum, count) => sum + count - 1, 0);
  const dead = requests.filter(({ relays }) => relays.length === 0).length;
  console.log(
    `[nostr report] ${requests.length} REQ(s) · ${repeated.length} query shape(s) repeated (${wasted} redundant re-fires) · ${dead} zero-relay query(s)`,
  );
  console.log('Identical queries (relays+filters), most repeated first:');
  console.table(
    countBy(requests, ({ sig }) => [sig]).map(([sig, count]) => {
      const first = requests.find((request) => request.sig === sig);
      return { '×': count, via: first?.via, relays: first?.relays.length, filter: first?.desc };
    }),
  );
  console.log('By scope (via):');
  console.table(countBy(requests, (request) => [request.via]).map(([via, count]) => ({ via, count })));
  console.log('By kind requested (REQs asking for each kind):');
  console.table(
    countBy(requests, ({ filters }) => filters.flatMap(({ kinds }) => kinds ?? [])).map(([kind, reqs]) => ({
      kind,
      reqs,
    })),
  );
}

export function resetNostrReport(): void {
  requests.length = 0;
  requestCounts.clear();
  sequence = 0;
  console.log('[nostr report] reset');
}

export function printRelayReport(): void {
  if (opens.length === 0) {
    console.log('[relay report] no connections recorded yet');
    return;
  }
  console.log(`[relay report] ${opens.length} relay connection(s) opened`);
  console.table(
    opens.map(({ n, t, url, origin }) => ({ '#': n, at: new Date(t).toLocaleTimeString(), url, 'opened by': origin })),
  );
  console.log('full stacks:', opens);
}

/** Makes the reports reachable from the developer console. */
export function exposeRelayReports(): Release {
  const commands = {
    __nostrReport: printNostrReport,
    __nostrReportReset: resetNostrReport,
    __relayReport: printRelayReport,
  };
  Object.assign(globalThis, commands);
  return () => {
    for (const name of Object.keys(commands)) Reflect.deleteProperty(globalThis, name);
  };
}

/** How many entries have each value, the most frequent value first. An entry counts once for each of its values. */
function countBy<Entry, Value>(
  entries: readonly Entry[],
  valuesOf: (entry: Entry) => readonly Value[],
): [Value, number][] {
  const counts = new Map<Value, number>();
  for (const entry of entries) {
    for (const value of new Set(valuesOf(entry))) counts.set(value, (counts.get(value) ?? 0) + 1);
  }
  return [...counts].toSorted(([, a], [, b]) => b - a);
}
