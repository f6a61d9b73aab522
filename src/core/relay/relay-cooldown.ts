// Relays that can't be reached get a cooldown, which is kept across reloads. It doesn't prevent connections, but tells
// code that selects relays which ones to skip for now. A socket that does open ends it immediately.
import { deviceMs, steadyMs } from '../clock.ts';
import { normalizeRelayUrl } from '../config/relay-url.ts';
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';
import { readLocalObject, writeLocal } from '../local-storage.ts';
import { RELAY_COOLDOWNS_KEY } from '../names/storage-keys.ts';

const FAILURES_TO_COOL = 3;
const FIRST_COOLDOWN_MS = 300_000;
const LONGEST_COOLDOWN_MS = 3_600_000;

interface RelayCooldown {
  /** Consecutive failed connection attempts. */
  failures: number;
  /** Whether a socket has opened since the last one closed. */
  opened: boolean;
  /** On the steady clock; 0 without a cooldown. The stored value uses the device clock. */
  untilMs: number;
  timer?: ReturnType<typeof setTimeout>;
}

let cooldowns: Map<string, RelayCooldown> | undefined;
const changes = new Listeners();
let generation = 0;

export const isRelayCoolingDown = (url: string): boolean => (load().get(relayKey(url))?.untilMs ?? 0) > steadyMs();

/** Whether the latest attempt to connect has failed. False while the first one takes its time. */
export function isRelayAway(url: string): boolean {
  const { failures = 0, opened = false } = load().get(relayKey(url)) ?? {};
  return failures > 0 && !opened;
}

/** Increases with every change, so that callers know when to discard cached results. */
export const relayCooldownGeneration = (): number => generation;

export const onRelayCooldownChange = (listener: () => void): Release => changes.subscribe(listener);

export function noteRelayOpened(url: string): void {
  const cooldown = cooldownOf(url);
  const wasCooling = cooldown.untilMs > 0;
  clearTimeout(cooldown.timer);
  Object.assign(cooldown, { opened: true, failures: 0, untilMs: 0 });
  if (wasCooling) saveAndNotify();
}

/** Closing a connection that was open is not a failure. */
export function noteRelayClosed(url: string): void {
  const cooldown = cooldownOf(url);
  if (cooldown.opened) {
    cooldown.opened = false;
    return;
  }
  cooldown.failures++;
  if (cooldown.failures < FAILURES_TO_COOL || cooldown.untilMs > steadyMs()) return;
  const ms = Math.min(LONGEST_COOLDOWN_MS, FIRST_COOLDOWN_MS * 2 ** (cooldown.failures - FAILURES_TO_COOL));
  startCooldown(cooldown, ms);
  saveAndNotify();
}

/** For relays that are left alone although they can be reached. */
export function coolRelayDown(url: string, ms: number): void {
  startCooldown(cooldownOf(url), ms);
  saveAndNotify();
}

function startCooldown(cooldown: RelayCooldown, ms: number): void {
  clearTimeout(cooldown.timer);
  cooldown.untilMs = steadyMs() + ms;
  cooldown.timer = setTimeout(() => {
    // Timers can fire early, and listeners would still see the cooldown.
    cooldown.untilMs = Math.min(cooldown.untilMs, steadyMs());
    notify();
  }, ms);
}

const relayKey = (url: string): string => normalizeRelayUrl(url) ?? url;

function cooldownOf(url: string): RelayCooldown {
  const known = load();
  const key = relayKey(url);
  let cooldown = known.get(key);
  if (!cooldown) known.set(key, (cooldown = { failures: 0, opened: false, untilMs: 0 }));
  return cooldown;
}

function load(): Map<string, RelayCooldown> {
  if (cooldowns) return cooldowns;
  cooldowns = new Map();
  for (const [url, stored] of Object.entries(readLocalObject(RELAY_COOLDOWNS_KEY) ?? {})) {
    const { until, failures } = (stored ?? {}) as { until?: unknown; failures?: unknown };
    const leftMs = typeof until === 'number' ? until - deviceMs() : 0;
    if (!Number.isInteger(failures) || (failures as number) < FAILURES_TO_COOL) continue;
    // A longer cooldown was stored by a clock that ran ahead.
    if (!(leftMs > 0 && leftMs <= LONGEST_COOLDOWN_MS)) continue;
    const cooldown = { failures: failures as number, opened: false, untilMs: 0 };
    startCooldown(cooldown, leftMs);
    cooldowns.set(url, cooldown);
  }
  return cooldowns;
}

function saveAndNotify(): void {
  const running = [...load()].flatMap(([url, { untilMs, failures }]) =>
    untilMs > steadyMs() ? [[url, { until: untilMs - steadyMs() + deviceMs(), failures }] as const] : [],
  );
  writeLocal(RELAY_COOLDOWNS_KEY, running.length > 0 ? JSON.stringify(Object.fromEntries(running)) : null);
  notify();
}

function notify(): void {
  generation++;
  changes.notify();
}
