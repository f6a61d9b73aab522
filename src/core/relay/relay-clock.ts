// Measures relay time, which dates everything that others see. It comes from the `Date` header of the relays' HTTP
// answers, or on the web, where pages can't read that header, from the page's own server.
import { deviceMs, every, isClockMeasured, nowMs, setClockOffset, sleep, steadyMs } from '../clock.ts';
import type { AppConfig } from '../config/app-config.ts';
import { isNativePlatform } from '../config/platform.ts';
import type { Release } from '../contracts/release.ts';
import { askDesktop, getDesktopShell } from '../desktop/desktop-shell.ts';
import { nativePlugin } from '../native/native-plugin.ts';

const CHECK_MS = 5_000;
const RESYNC_MS = 3_600_000;
/** After a failed measurement. Doubles with each further failure, up to an hour. */
const RETRY_MS = 15_000;
/** No message waits longer than this for a measurement. */
const PATIENCE_MS = 3_000;
/** Smaller differences are caused by latency. */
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

/** The relays for the measurement: those that the account trusts with its own data. */
export function clockProbeRelays(
  relayMetadata: AppConfig['relayMetadata'],
  dmRelays: readonly string[],
  pubkey?: string,
): string[] {
  const isOwn = !relayMetadata.pubkey || relayMetadata.pubkey === pubkey;
  const accountRelays = isOwn ? relayMetadata.relays.map(({ url }) => url) : [];
  return [...new Set([...accountRelays, ...dmRelays])].toSorted();
}

/** The relays to measure in the phone and desktop shells. */
let askedRelays: readonly string[] = [];
let isWatching = false;
let measuring: Promise<void> | undefined;
let triedMs = -Infinity;
let retryMs = RETRY_MS;
/** How far the device clock was ahead of the steady clock when a measurement began that failed. */
let vainAheadMs = Number.NaN;

const aheadMs = (): number => deviceMs() - steadyMs();
/** After a failed measurement the device clock has to do, until it is changed. */
const hasAskedInVain = (): boolean => Math.abs(aheadMs() - vainAheadMs) < CLOCK_MIN_OFFSET_MS;

/** Keeps the app's clock in line with relay time: measures now, every hour, and after the device clock was changed. */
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
 * `undefined` while relay time is known or can't be found out, so that no message waits. Otherwise resolves after the
 * measurement, or after some seconds.
 */
export function relayTimeSettled(): Promise<void> | undefined {
  if (!isWatching || isClockMeasured() || hasAskedInVain()) return undefined;
  const measurement = measure();
  const startAheadMs = aheadMs();
  const giveUp = () => {
    // A new measurement may have started, because the device clock was changed meanwhile.
    if (measuring === measurement) vainAheadMs = startAheadMs;
  };
  return Promise.race([measurement, sleep(PATIENCE_MS).then(giveUp)]);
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
  const measurement = Promise.race([syncRelayClock(askedRelays), sleep(REQUEST_TIMEOUT_MS)]).then(() => {
    if (measuring !== measurement) return;
    measuring = undefined;
    if (isClockMeasured()) return forgetVainTries();
    vainAheadMs = startAheadMs;
    retryMs = wasVain ? Math.min(retryMs * 2, RESYNC_MS) : RETRY_MS;
  });
  measuring = measurement;
  return measurement;
}

/**
 * Measures how far relay time is ahead and adjusts the app's clock. Never rejects; without an answer nothing changes.
 */
export async function syncRelayClock(relays: readonly string[]): Promise<void> {
  const relaysAheadMs = await measureAhead(relays);
  if (relaysAheadMs === undefined) return;
  // The device clock may have been changed during the measurement.
  const offsetMs = relaysAheadMs - aheadMs();
  setClockOffset(Math.abs(offsetMs) < CLOCK_MIN_OFFSET_MS ? 0 : offsetMs);
}

async function measureAhead(relays: readonly string[]): Promise<number | undefined> {
  if (getDesktopShell()?.httpDate || isNativePlatform()) {
    const answers = await Promise.all(relays.slice(0, MAX_RELAYS).map(relayClockSample));
    const samples = answers.filter((sample) => sample !== undefined);
    // One relay is too few to correct the clock, but enough to confirm it, unless as many others contradict.
    const knownAheadMs = nowMs() - steadyMs();
    const agreeing = samples.filter((sample) => Math.abs(sample - knownAheadMs) <= CLOCK_AGREEMENT_MS);
    return medianOffset(samples) ?? (agreeing.length * 2 > samples.length ? knownAheadMs : undefined);
  }
  const origin = globalThis.location?.origin ?? '';
  return /^https?:/.test(origin) ? relayClockSample(`${origin}/?clock=${deviceMs().toString(36)}`) : undefined;
}

/** The median, if enough samples agree with it. */
export function medianOffset(samples: readonly number[]): number | undefined {
  if (samples.length < CLOCK_MIN_SAMPLES) return undefined;
  const median = samples.toSorted((a, b) => a - b)[Math.floor(samples.length / 2)]!;
  const agreeing = samples.filter((sample) => Math.abs(sample - median) <= CLOCK_AGREEMENT_MS);
  return agreeing.length >= CLOCK_MIN_SAMPLES ? median : undefined;
}

/** How many milliseconds a server is ahead of the steady clock; undefined without a usable answer. */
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
  // The header only has whole seconds, so on average half a second is missing.
  return (dateSecs + parseAge(headers?.age)) * 1000 + 500 - (endMs - tookMs / 2);
}

const HTTP_DATE = /^[A-Z][a-z]{2}, (\d\d) ([A-Z][a-z]{2}) (\d{4}) (\d\d):(\d\d):(\d\d) GMT$/;
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** Unix seconds of an HTTP date (RFC 9110, IMF-fixdate). */
export function parseHttpDate(text: string): number | undefined {
  const [, day, monthName = '', year, hours, minutes, seconds] = HTTP_DATE.exec(text.trim()) ?? [];
  const month = MONTHS.indexOf(monthName);
  const isInRange = Number(day) >= 1 && Number(day) <= 31 && Number(hours) <= 23 && Number(minutes) <= 59;
  if (month < 0 || !isInRange || Number(seconds) > 60) return undefined;
  return Date.UTC(Number(year), month, Number(day), Number(hours), Number(minutes), Number(seconds)) / 1000;
}

/** The `Age` header: how many seconds the answer has been in a cache. */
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
