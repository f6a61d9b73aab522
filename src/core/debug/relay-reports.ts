// For developers: finds wasteful relay traffic. `relay-log.ts` loads it only when logging is switched on.
import { deviceMs } from '../clock.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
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
  /** The stack frame that requested the relay. */
  readonly origin: string;
  readonly stack: string;
}

const TAG = 'font-weight: bold; color: ';
const GREY = 'font-weight: normal; color: grey';

const requests: ReqLogEntry[] = [];
const requestCounts = new Map<string, number>();
const opens: RelayOpenEntry[] = [];
let sequence = 0;

export function reportReq(relays: readonly string[], filters: readonly NostrFilter[], via: string): void {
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

export function reportEvent(relays: readonly string[], event: NostrEvent): void {
  sequence++;
  const line = ` kind ${event.kind} → ${relays.length} relay(s)`;
  const tag = `[nostr EVENT #${sequence}]`;
  console.log('%c%s%c%s', `${TAG}seagreen`, tag, '', line, { id: event.id.slice(0, 8), relays });
}

/** `stack` shows where the relay was requested. */
export function reportOpen(url: string, stack: string): void {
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

/** How many entries have each value, most frequent first. An entry counts once for each of its values. */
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
