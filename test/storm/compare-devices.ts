import { expect } from 'vitest';
import { chatTextsOn } from '../e2e/support/written-messages.ts';
import type { TestRelay } from '../network/relay.ts';
import type { StormDevice, StormMessage, WrittenMessage } from './storm-device.ts';

/**
 * The time limit after the storm. The app may wait some minutes before it uses a failed relay again, and the machine
 * may be busy.
 */
export const CALM_MS = 400_000;

/**
 * The simulated clock errors change dates by an hour. On a busy machine, a page may also need some time between Enter
 * and setting the date.
 */
const CLOCK_TOLERANCE_MS = 60_000;

/** Waits until all devices have and show the same messages, and a new device too, which took no part in the storm. */
export async function expectOneConversation(
  { relays }: { readonly relays: readonly TestRelay[] },
  stormy: readonly StormDevice[],
  written: readonly WrittenMessage[],
  openNewDevice: () => Promise<StormDevice>,
): Promise<void> {
  for (const relay of relays) relay.script();
  await Promise.all(stormy.map((device) => device.comeOnline()));
  const devices = [...stormy, await openNewDevice()];
  const read = async () =>
    new Map(await Promise.all(devices.map(async (device) => [device.name, await device.stored()] as const)));
  const faults = async () => {
    const found = findFaults(written, await read(), relays.map(chatTextsOn));
    log(`${found.length} faults`, found);
    return found;
  };
  await expect.poll(faults, { timeout: CALM_MS, interval: 2_000 }).toEqual([]);

  const conversation = [...(await read()).values()][0]!.map(({ text }: StormMessage) => text);
  for (const device of devices) {
    await expect.poll(() => device.shown(conversation[0]!), { timeout: CALM_MS }).toEqual(conversation);
  }
}

/** Returns one line for each message that is missing, duplicated or in the wrong place on a device. */
export function findFaults(
  written: readonly WrittenMessage[],
  devices: ReadonlyMap<string, readonly StormMessage[]>,
  relays: readonly (readonly string[])[],
): string[] {
  const known = new Set([...devices.values()].flat().map(({ text }) => text));
  // If the writer's page crashed at once, the message may be lost, but then on all devices.
  const expected = written.filter(({ lasts, text }) => lasts || known.has(text));
  const faults: string[] = [];
  for (const [device, messages] of devices) {
    const seen = new Map<string, StormMessage>();
    for (const message of messages) {
      if (seen.has(message.text)) faults.push(`${device} has twice: ${message.text}`);
      seen.set(message.text, message);
    }
    for (const { ms, text } of expected) {
      const found = seen.get(text);
      const offMs = (found?.ms ?? ms) - ms;
      if (!found) {
        const holding = relays.flatMap((texts, index) => (texts.includes(text) ? `relay ${index + 1}` : []));
        faults.push(`${device} lacks: ${text} (held by ${holding.join(' and ') || 'no relay'})`);
      }
      if (Math.abs(offMs) > CLOCK_TOLERANCE_MS) {
        faults.push(`${device} has ${Math.round(offMs / 1000)} s off its place: ${text}`);
      }
    }
  }
  return faults;
}

export const log = (...words: unknown[]) => {
  if (process.env.STORM_LOG)
    console.log(...words.map((word) => (typeof word === 'string' ? word : JSON.stringify(word))));
};
