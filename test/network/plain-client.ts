/*
 * Talks to a relay over a WebSocket and turns its stream of frames into answers that callers can
 * await. Incoming frames collect in one list per client; `take` removes the first that fits or
 * sleeps until the next message, and the other methods build on it. Calls on one client must
 * follow one another, because there is only one wake-up callback, and because `query` and `read`
 * empty the list when they finish.
 */
import { finalizeEvent } from 'nostr-tools/pure';
import { WebSocket } from 'ws';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';

const sockets: WebSocket[] = [];

export function closeClients(): void {
  // `splice` empties the list, so a second call does nothing to old sockets. `terminate` doesn't
  // wait for the relay to agree to the close.
  for (const socket of sockets.splice(0)) socket.terminate();
}

/** A minimal client: it sends frames and waits for the first answer that matches. */
export async function openClient(url: string) {
  const socket = new WebSocket(url);
  sockets.push(socket);
  const frames: unknown[][] = [];
  const texts: string[] = [];
  let changed = () => {};
  socket.on('message', (data: Buffer) => {
    texts.push(data.toString());
    try {
      frames.push(JSON.parse(data.toString()) as unknown[]);
    } catch {
      // Texts that aren't frames are only in `texts`.
    }
    changed();
  });
  const closed = new Promise<void>((resolve) => socket.on('close', () => resolve()));
  await new Promise<void>((resolve, reject) => socket.on('open', resolve).on('error', reject));

  async function take(fits: (frame: unknown[]) => boolean): Promise<unknown[]> {
    for (;;) {
      const index = frames.findIndex(fits);
      if (index !== -1) return frames.splice(index, 1)[0]!;
      // No message can slip in between the search and this assignment, because both run without
      // giving way to the event loop. Each wake-up searches again, since the new frame may not
      // fit.
      await new Promise<void>((resolve) => (changed = resolve));
    }
  }
  // Compares only the leading parts: `next('OK', id)` accepts any result for that event.
  const next = (...start: unknown[]) => take((frame) => start.every((part, i) => frame[i] === part));
  const send = (...frame: unknown[]) => socket.send(JSON.stringify(frame));
  return {
    texts,
    closed,
    next,
    send,
    async publish(event: NostrEvent) {
      send('EVENT', event);
      const [, , taken, message] = await next('OK', event.id);
      return taken ? 'taken' : message;
    },
    async query(...filters: NostrFilter[]) {
      send('REQ', 'q', ...filters);
      await next('EOSE', 'q');
      send('CLOSE', 'q');
      // The relay sends stored events before `EOSE`, so they are all in the list by now. Frames of
      // other types are dropped with it.
      return frames.splice(0).flatMap((frame) => (frame[0] === 'EVENT' ? [frame[2] as NostrEvent] : []));
    },
    /** Returns the stored events, or the reason why the relay refuses the request. */
    async read(...filters: NostrFilter[]): Promise<NostrEvent[] | string> {
      send('REQ', 'r', ...filters);
      // The first frame for this request that isn't an event ends the wait: the relay has either
      // sent everything stored or refused.
      const [type, , reason] = await take((frame) => frame[1] === 'r' && frame[0] !== 'EVENT');
      if (type === 'CLOSED') return String(reason);
      send('CLOSE', 'r');
      return frames.splice(0).flatMap((frame) => (frame[1] === 'r' ? [frame[2] as NostrEvent] : []));
    },
    async logIn(secret: Uint8Array, challenge: unknown) {
      const tags = [
        ['relay', `${url}/`],
        ['challenge', String(challenge)],
      ];
      const login = finalizeEvent(
        { kind: 22_242, content: '', tags, created_at: Math.floor(Date.now() / 1_000) },
        secret,
      );
      send('AUTH', login);
      const [, , taken, message] = await next('OK', login.id);
      return taken ? 'taken' : message;
    },
  };
}
