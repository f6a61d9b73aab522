import { sleep } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { parseGroupPinRefs } from '../model/group-pins.ts';
import { changePins, type PinChange, pinChanges } from './plan-pins.ts';

export interface PinsOnRelay {
  readonly refs: readonly string[];
  /** The last lists that admins have requested, in the order of the requests. */
  readonly requests: readonly NostrEvent[];
}

export interface PinAccess {
  /** Rejects when the relay doesn't answer. */
  readonly read: () => Promise<PinsOnRelay>;
  readonly write: (refs: readonly string[]) => Promise<NostrEvent>;
}

const NOT_KEPT = messageDescriptor({
  id: 'usePinnedMessages.notKept',
  defaultMessage: 'The relay did not keep it. Try again.',
});

const MAX_TRIES = 5;
/**
 * Relays need a moment to sign the new list. The pause is randomised, so that two admins don't keep overwriting each
 * other.
 */
const PAUSE_MS = 300;

/** Makes a change to the relay's present list and merges concurrent changes of others. Throws when it can't be kept. */
export async function writePins({ read, write }: PinAccess, change: PinChange): Promise<readonly string[]> {
  let found = await read();
  const seen = new Set(found.requests.map(({ id }) => id));
  const before = found.refs;
  let changes: readonly PinChange[] = [change];
  for (let tries = 0; tries < MAX_TRIES; tries++) {
    const wanted = changes.reduce(changePins, found.refs);
    if (wanted === found.refs) return found.refs;
    seen.add((await write(wanted)).id);
    await sleep(PAUSE_MS * (1 + Math.random()));
    found = await read();
    const others = found.requests.filter(({ id }) => !seen.has(id));
    // Merges concurrent edits: each admin's latest request holds all of that admin's changes.
    const lists = new Map(others.map((request) => [request.pubkey, parseGroupPinRefs(request)]));
    changes = [...[...lists.values()].flatMap((refs) => pinChanges(before, refs)), change];
  }
  throw new Error(translate(NOT_KEPT));
}
