// Many relays take no message of more than 64 KiB. What somebody follows can outgrow that: hundreds of people, thousands of
// channels.
import type { NostrFilter } from '../contracts/events.ts';
import type { RelayMessage } from '../contracts/relay.ts';
import { MessageQueue } from './message-queue.ts';

const MAX_CHARS = 60_000;

const charsOf = (filter: NostrFilter): number => JSON.stringify(filter).length + 1;

/** Requests that together ask for the same. Each has the limits of the whole. */
export function requestParts(filters: readonly NostrFilter[]): NostrFilter[][] {
  const parts: NostrFilter[][] = [];
  let room = 0;
  for (const filter of filters.flatMap(halved)) {
    const chars = charsOf(filter);
    const last = parts.at(-1);
    if (last && chars <= room) last.push(filter);
    else {
      parts.push([filter]);
      room = MAX_CHARS;
    }
    room -= chars;
  }
  return parts;
}

function halved(filter: NostrFilter): NostrFilter[] {
  if (charsOf(filter) <= MAX_CHARS) return [filter];
  const lists = Object.entries(filter).filter((entry): entry is [string, unknown[]] => Array.isArray(entry[1]));
  const [name, values] = lists.toSorted(([, a], [, b]) => b.length - a.length)[0] ?? ['', []];
  if (values.length < 2) return [filter];
  const middle = Math.ceil(values.length / 2);
  return [values.slice(0, middle), values.slice(middle)].flatMap((half) => halved({ ...filter, [name]: half }));
}

/** One answer out of several: all stored events have come when each part has sent its own, and the first that ends ends it. */
export async function* askInParts(
  filters: readonly NostrFilter[],
  ask: (part: readonly NostrFilter[], signal: AbortSignal) => AsyncIterable<RelayMessage>,
): AsyncGenerator<RelayMessage, void> {
  const messages = new MessageQueue<RelayMessage>();
  const over = new AbortController();
  const catchingUp = new Set(requestParts(filters));
  const read = async (part: NostrFilter[]) => {
    for await (const message of ask(part, over.signal)) {
      if (message[0] === 'EOSE') catchingUp.delete(part);
      if (message[0] !== 'EOSE' || catchingUp.size === 0) messages.push(message);
    }
  };
  for (const part of catchingUp) {
    read(part).then(
      () => messages.finish(),
      (error: unknown) => messages.finish(error),
    );
  }
  try {
    yield* messages.read();
  } finally {
    over.abort();
  }
}
