// What others see is dated by the relays' clock. It is read from the Date header of their HTTP answers, or on the web,
// where pages may not read that, of the page's own server.
import { deviceMs, every, isClockMeasured, setClockOffset, sleep, steadyMs } from '../clock.ts';
import type { AppConfig } from '../config/app-config.ts';
import { isNativePlatform } from '../config/platform.ts';
import type { Release } from '../contracts/release.ts';
import { askDesktop, getDesktopShell } from '../desktop/desktop-shell.ts';
import { nativePlugin } from '../native/native-plugin.ts';

const CHECK_MS = 5_000;
const RESYNC_MS = 3_600_000;
/** After nobody has told the time; then twice as long each time, up to the hour. */
const RETRY_MS = 15_000;
/** Nobody's message waits longer for a relay that doesn't tell its time. */
const PATIENCE_MS = 3_000;
/** Smaller differences come from the way of the answer. */
const CLOCK_MIN_OFFSET_MS = 2_000;
const CLOCK_AGREEMENT_MS = 5_000;
const CLOCK_MIN_SAMPLES = 3;
const CLOCK_MAX_RTT_MS = 8_000;
const MAX_RELAYS = 8;
const REQUEST_TIMEOUT_MS = 10_000;

interface DateHeaders {
  readonly date?: string;
  readonly age?: string;
}

/** The relays that the account trusts with its own state are asked for the time. */
export function clockProbeRelays(
  relayMetadata: AppConfig['relayMetadata'],
  dmRelays: readonly string[],
  pubkey?: string,
): string[] {
  const isOwn = !relayMetadata.pubkey || relayMetadata.pubkey === pubkey;
  const own = isOwn ? relayMetadata.relays.map(({ url }) => url) : [];
  return [...new Set([...own, ...dmRelays])].toSorted();
}

/** Whom to ask where the page's own server doesn't tell. */
let askedRelays: readonly string[] = [];
let isWatching = false;
let measuring: Promise<void> | undefined;
let triedMs = -Infinity;
let retryMs = RETRY_MS;
/** How far the device's clock was ahead of the steady one when somebody began to ask for the time, and nobody told it. */
let vainAheadMs = Number.NaN;

const aheadMs = (): number => deviceMs() - steadyMs();
/** Until somebody sets the device's clock, what is known of it has to do. */
const hasAskedInVain = (): boolean => Math.abs(aheadMs() - vainAheadMs) < CLOCK_MIN_OFFSET_MS;

/** Keeps the program's clock with that of the relays: from now on, every hour, and after the device's clock was set. */
export function watchRelayClock(): Release {
  isWatching = true;
  const stopChecking = every(CHECK_MS, check);
  check();
  return () => {
    stopChecking();
    isWatching = false;
    measuring = undefined;
    forgetVainTries();
  };
}

export function setClockRelays(relays: readonly string[]): void {
  if (askedRelays.join() === relays.join()) return;
  askedRelays = relays;
  if (isClockMeasured()) return;
  forgetVainTries();
  if (isWatching) check();
}

function forgetVainTries(): void {
  vainAheadMs = Number.NaN;
  retryMs = RETRY_MS;
}

/**
 * Nothing while the relays' time is known, so that no message waits. Otherwise it resolves as soon as it is known, or has
 * been asked for long enough.
 */
export function relayTimeSettled(): Promise<void> | undefined {
  if (!isWatching || isClockMeasured() || hasAskedInVain()) return undefined;
  const own = measure();
  const startAheadMs = aheadMs();
  const giveUp = () => {
    // Another measurement may be underway by then, for a clock that somebody has set meanwhile.
    if (measuring === own) vainAheadMs = startAheadMs;
  };
  return Promise.race([own, sleep(PATIENCE_MS).then(giveUp)]);
}

function check(): void {
  const intervalMs = isClockMeasured() ? RESYNC_MS : hasAskedInVain() ? retryMs : 0;
  if (steadyMs() - triedMs >= intervalMs) void measure();
}

function measure(): Promise<void> {
  if (measuring) return measuring;
  triedMs = steadyMs();
  const startAheadMs = aheadMs();
  const wasVain = hasAskedInVain();
  const own = Promise.race([syncRelayClock(askedRelays), sleep(REQUEST_TIMEOUT_MS)]).then(() => {
    if (measuring !== own) return;
    measuring = undefined;
    if (isClockMeasured()) return forgetVainTries();
    vainAheadMs = startAheadMs;
    retryMs = wasVain ? Math.min(retryMs * 2, RESYNC_MS) : RETRY_MS;
  });
  measuring = own;
  return own;
}

/** Measures how far the relays' clock is ahead and sets the program's by it. It never fails; without an answer all stays. */
export async function syncRelayClock(relays: readonly string[]): Promise<void> {
  const relaysAheadMs = await measureAhead(relays);
  if (relaysAheadMs === undefined) return;
  // Somebody may have set the device's clock while the relays were asked.
  const offsetMs = relaysAheadMs - aheadMs();
  setClockOffset(Math.abs(offsetMs) < CLOCK_MIN_OFFSET_MS ? 0 : offsetMs);
}

async function measureAhead(relays: readonly string[]): Promise<number | undefined> {
  if (getDesktopShell()?.httpDate || isNativePlatform()) {
    const samples = await Promise.all(relays.slice(0, MAX_RELAYS).map(relayClockSample));
    return medianOffset(samples.filter((sample) => sample !== undefined));
  }
  const origin = globalThis.location?.origin ?? '';
  return /^https?:/.test(origin) ? relayClockSample(`${origin}/?clock=${deviceMs().toString(36)}`) : undefined;
}

/** The middle one, if enough others agree with it. */
export function medianOffset(samples: readonly number[]): number | undefined {
  if (samples.length < CLOCK_MIN_SAMPLES) return undefined;
  const median = samples.toSorted((a, b) => a - b)[Math.floor(samples.length / 2)]!;
  const agreeing = samples.filter((sample) => Math.abs(sample - median) <= CLOCK_AGREEMENT_MS);
  return agreeing.length >= CLOCK_MIN_SAMPLES ? median : undefined;
}

/** By how many milliseconds a server is ahead of the steady clock; nothing when it gives no usable answer. */
export async function relayClockSample(address: string): Promise<number | undefined> {
  const url = address
    .trim()
    .replace(/^wss:\/\//, 'https://')
    .replace(/^ws:\/\//, 'http://');
  if (!/^https?:\/\//.test(url)) return undefined;
  const startMs = steadyMs();
  const headers = await fetchRelayDate(url).catch(() => undefined);
  const endMs = steadyMs();
  const tookMs = endMs - startMs;
  const dateSecs = parseHttpDate(headers?.date ?? '');
  if (dateSecs === undefined || tookMs > CLOCK_MAX_RTT_MS) return undefined;
  // The header has whole seconds, so on average half a one is missing.
  return (dateSecs + parseAge(headers?.age)) * 1000 + 500 - (endMs - tookMs / 2);
}

const HTTP_DATE = /^[A-Z][a-z]{2}, (\d\d) ([A-Z][a-z]{2}) (\d{4}) (\d\d):(\d\d):(\d\d) GMT$/;
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** Seconds since 1970 of a date as HTTP writes it (RFC 9110, IMF-fixdate). */
export function parseHttpDate(text: string): number | undefined {
  const [, day, monthName = '', year, hours, minutes, seconds] = HTTP_DATE.exec(text.trim()) ?? [];
  const month = MONTHS.indexOf(monthName);
  const isInRange = Number(day) >= 1 && Number(day) <= 31 && Number(hours) <= 23 && Number(minutes) <= 59;
  if (month < 0 || !isInRange || Number(seconds) > 60) return undefined;
  return Date.UTC(Number(year), month, Number(day), Number(hours), Number(minutes), Number(seconds)) / 1000;
}

/** For how many seconds a cache has held the answer. */
function parseAge(text = ''): number {
  const age = /^\+?\d+$/.test(text.trim()) ? Number(text) : 0;
  return age < 2 ** 64 ? age : 0;
}

const HEADERS = { Accept: 'application/nostr+json', 'Cache-Control': 'no-cache' };

interface HttpPlugin {
  get(request: {
    url: string;
    headers: Readonly<Record<string, string>>;
    connectTimeout: number;
    readTimeout: number;
  }): Promise<{ headers?: Readonly<Record<string, string>> }>;
}

async function fetchRelayDate(url: string): Promise<DateHeaders> {
  if (isNativePlatform()) {
    const timeouts = { connectTimeout: REQUEST_TIMEOUT_MS, readTimeout: REQUEST_TIMEOUT_MS };
    const { headers = {} } = await nativePlugin<HttpPlugin>('CapacitorHttp').get({
      url,
      headers: HEADERS,
      ...timeouts,
    });
    return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
  }
  if (getDesktopShell()?.httpDate) return (await askDesktop('httpDate', [url])) ?? {};
  const signal = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
  const { headers } = await fetch(url, { method: 'HEAD', headers: HEADERS, cache: 'no-store', signal });
  return { date: headers.get('date') ?? undefined, age: headers.get('age') ?? undefined };
}
