import type { StormMessage, WrittenMessage } from './storm-device.ts';

/** Faults put messages an hour off. On a busy machine a page can take its time between Enter and the date. */
const CLOCK_TOLERANCE_MS = 60_000;

/** One line for each message that a device lacks, has twice or has in the wrong place. */
export function findFaults(
  written: readonly WrittenMessage[],
  devices: ReadonlyMap<string, readonly StormMessage[]>,
  relays: readonly (readonly string[])[],
): string[] {
  const known = new Set([...devices.values()].flat().map(({ text }) => text));
  // One whose writer's page died at once may be gone, but then for everybody.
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
