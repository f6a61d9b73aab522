/*
 * Puts a test relay into one named faulty state: the names map to fixed scripts, except the one
 * for repeated and forged events, whose messages are computed from what the relay holds at that
 * moment.
 */
import type { RelayScript, TestRelay } from '../network/relay.ts';

export const RELAY_FAULTS = [
  'nothing',
  'nothing',
  'refuses messages',
  'is down',
  'cuts sockets',
  'forgets what it takes',
  'is silent',
  'closes requests',
  'is slow',
  'repeats and lies',
] as const;

export type RelayFault = (typeof RELAY_FAULTS)[number];

const SCRIPTS: Readonly<Record<RelayFault, RelayScript>> = {
  nothing: {},
  'refuses messages': { refuseEvents: 'error: busy' },
  'is down': { down: true },
  'cuts sockets': { cutAfter: 5 },
  'forgets what it takes': { forget: true },
  'is silent': { silent: true },
  'closes requests': { closeRequests: 'error: busy' },
  'is slow': { delayMs: 1_500 },
  'repeats and lies': {},
};

export function applyFault(relay: TestRelay, fault: RelayFault): void {
  relay.script();
  relay.script(fault === 'repeats and lies' ? { junk: oldNewsAndForgeries(relay) } : SCRIPTS[fault]);
}

/**
 * Sent before each answer: events that every device has, copies with altered content or signatures, and a false end of
 * the stored events.
 */
function oldNewsAndForgeries({ events }: TestRelay): string[] {
  const known = events.slice(0, 20);
  const [first, second] = known;
  // Both copies keep the first event's id, which a different content no longer matches and the
  // second event's signature doesn't fit. This needs two known events; with fewer, nothing is
  // forged.
  const forged =
    first && second
      ? [
          { ...first, content: second.content },
          { ...first, sig: second.sig },
        ]
      : [];
  return [...known, ...forged].map((event) => JSON.stringify(['EVENT', '$ID', event])).concat('["EOSE","$ID"]', '{');
}
