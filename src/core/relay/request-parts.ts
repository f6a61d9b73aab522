// Many relays refuse messages longer than 64 KiB. A subscription to hundreds of users or thousands of channels can be
// longer.
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayMessage } from '../contracts/relay.ts';
import { MessageQueue } from './message-queue.ts';

const MAX_CHARS = 60_000;

const charsOf = (filter: NostrFilter): number => JSON.stringify(filter).length + 1;

/** Splits a request into several that together ask for the same. Each of them has the limits of the whole. */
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

/**
 * Merges the answers of the parts. The stored events are complete when each part has sent its own, and the first part
 * that ends also ends the whole.
 */
export async function* askInParts(
  filters: readonly NostrFilter[],
  ask: (part: readonly NostrFilter[], signal: AbortSignal) => AsyncIterable<RelayMessage>,
): AsyncGenerator<RelayMessage, void> {
  const messages = new MessageQueue<RelayMessage>();
  const controller = new AbortController();
  const catchingUp = new Set(requestParts(filters));
  const hidden = new Set<string>();
  const read = async (part: NostrFilter[]) => {
    for await (const message of ask(part, controller.signal)) {
      if (message[0] !== 'EOSE') {
        messages.push(message);
        continue;
      }
      catchingUp.delete(part);
      for (const pubkey of message[2] ?? []) hidden.add(pubkey);
      if (catchingUp.size === 0) messages.push(hidden.size > 0 ? ['EOSE', message[1], [...hidden]] : message);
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
    controller.abort();
  }
}

interface Unanswered {
  /** Why the relay has refused it, while it waits for a login. */
  readonly refusal?: string;
}

interface SentEvent extends Unanswered {
  readonly event: NostrEvent;
}

interface SentRequest extends Unanswered {
  readonly filters: readonly NostrFilter[];
  readonly isLive: boolean;
  readonly sentMs?: number;
}

/** The longest message that the relay hasn't answered. */
export function findLargest<Event extends SentEvent, Request extends SentRequest>(
  events: Iterable<Event>,
  requests: Iterable<Request>,
): { readonly event?: Event; readonly request?: Request } {
  const waiting = [
    ...Array.from(events, (event) => ({ event, refusal: event.refusal, frame: ['EVENT', event.event] })),
    ...[...requests]
      .filter(({ isLive, sentMs }) => !isLive && sentMs !== undefined)
      .map((request) => ({ request, refusal: request.refusal, frame: ['REQ', '', ...request.filters] })),
  ].filter(({ refusal }) => refusal === undefined);
  const chars = waiting.map(({ frame }) => JSON.stringify(frame).length);
  return waiting[chars.indexOf(Math.max(...chars))] ?? {};
}
