// Logs what is requested from relays, for developers. Silent unless the `debugNostr` flag in local storage is "1" or
// "true".
import { deviceMs } from '../clock.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { Release } from '../contracts/release.ts';
import { readLocal } from '../local-storage.ts';
import { DEBUG_NOSTR_KEY } from '../names/storage-keys.ts';

type Reports = typeof import('./relay-reports.ts');

const FLAG_MS = 1_000;

let flag = { isOn: false, readMs: -Infinity };

function isNostrDebugOn(): boolean {
  const value = readLocal(DEBUG_NOSTR_KEY);
  return value === '1' || value === 'true';
}

/** For hot paths: reads the storage at most once a second. */
function isLogging(): boolean {
  const nowMs = deviceMs();
  if (Math.abs(nowMs - flag.readMs) >= FLAG_MS) flag = { isOn: isNostrDebugOn(), readMs: nowMs };
  return flag.isOn;
}

export function logRelayReq(relays: readonly string[], filters: readonly NostrFilter[], via: string): void {
  if (isLogging()) report(({ reportReq }) => reportReq(relays, filters, via));
}

export function logRelayEvent(relays: readonly string[], event: NostrEvent): void {
  if (isLogging()) report(({ reportEvent }) => reportEvent(relays, event));
}

export function logRelayOpen(url: string): void {
  if (!isNostrDebugOn()) return;
  const { stack = '' } = new Error('relay opened here');
  report(({ reportOpen }) => reportOpen(url, stack));
}

/** Makes the reports reachable from the developer console. */
export function exposeRelayReports(): Release {
  const commands = {
    __nostrReport: () => report(({ printNostrReport }) => printNostrReport()),
    __nostrReportReset: () => report(({ resetNostrReport }) => resetNostrReport()),
    __relayReport: () => report(({ printRelayReport }) => printRelayReport()),
  };
  Object.assign(globalThis, commands);
  return () => {
    for (const name of Object.keys(commands)) Reflect.deleteProperty(globalThis, name);
  };
}

function report(write: (reports: Reports) => void): void {
  import('./relay-reports.ts').then(write, (error: unknown) => console.warn('No relay reports:', error));
}
