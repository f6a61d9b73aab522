// The app checks every event from a relay: whether the id is its hash, and whether the signature is the author's.
import { finalizeEvent, generateSecretKey, verifyEvent } from 'nostr-tools/pure';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { compiledEngine } from '../../compiled-engine.ts';

const EVENTS = 300;
const AUTHORS = 30;

const keys = Array.from({ length: AUTHORS }, () => generateSecretKey());
// Parsed again, like events from a socket, because the peer marks events that it has created itself as valid.
const events = keys.flatMap((key) =>
  Array.from({ length: EVENTS / AUTHORS }, (_, i) => {
    const event = finalizeEvent(
      { kind: 1, created_at: i, tags: [['t', 'x']], content: 'some words '.repeat(i * 5) },
      key,
    );
    return JSON.parse(JSON.stringify(event)) as NostrEvent;
  }),
);

function demand(valid: boolean): void {
  if (!valid) throw new Error('a valid event was refused');
}

export default {
  name: `check ${EVENTS} events, one thread`,
  peer: 'nostr-tools',
  atLeast: 1.7,

  ours(): void {
    for (const { id, pubkey, created_at, kind, tags, content, sig } of events) {
      demand(compiledEngine.hashOf(JSON.stringify([0, pubkey, created_at, kind, tags, content])) === id);
      demand(compiledEngine.verify({ sig, id, pubkey }));
    }
  },

  theirs(): void {
    for (const event of events) demand(verifyEvent({ ...event }));
  },
};
