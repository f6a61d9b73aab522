// The connection to a remote signer: a few relays of its own, separate from the app's pool. A signer answers whenever
// its owner approves a request, so relays are never given up here.
import { deviceMs } from '#src/core/clock.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayMessage } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { onNativeEvent } from '#src/core/native/native-plugin.ts';
import { MessageQueue } from '#src/core/relay/message-queue.ts';
import { BoundedSet } from '#src/core/bounded-set.ts';
import type { RelayFrame } from '#src/core/relay/relay-frames.ts';
import { Listeners } from '#src/core/listeners.ts';
import { asksForLogin, Nip46RelaySocket } from './nip46-relay-socket.ts';
import { randomId } from './random-id.ts';
import { StandingRequest } from './standing-request.ts';

export type Nip46Frame = Extract<RelayMessage, readonly ['EVENT' | 'EOSE', ...unknown[]]>;

interface Subscription {
  readonly requests: ReadonlyMap<Nip46RelaySocket, StandingRequest>;
  readonly frames: MessageQueue<Nip46Frame>;
  /** Every relay sends the same events. */
  readonly seen: BoundedSet<string>;
}

interface Publication {
  readonly event: NostrEvent;
  readonly targets: readonly Nip46RelaySocket[];
  /** By relay, how many sent copies it hasn't answered. A copy that was lost with its socket may still have arrived. */
  readonly openCopies: Map<Nip46RelaySocket, number>;
  readonly refusals: Set<Nip46RelaySocket>;
  readonly settle: (error?: Error) => void;
}

/** Phones cut the connections of an app that was in the background for longer, often without notifying it. */
const DEAD_AFTER_AWAY_MS = 45_000;
const MAX_SEEN = 5_000;

/** Connects on first use. */
export class Nip46Transport {
  readonly #sockets: readonly Nip46RelaySocket[];
  readonly #subscriptions = new Map<string, Subscription>();
  readonly #publications = new Set<Publication>();
  readonly #opened = new Listeners<[relay: string]>();
  readonly #resumed = new Listeners();
  #stopWatching: Release | undefined;

  constructor(relays: readonly string[]) {
    this.#sockets = relays.map((url) => {
      const socket: Nip46RelaySocket = new Nip46RelaySocket(url, {
        onOpen: () => this.#resumeOn(socket),
        onFrame: (frame) => this.#receive(socket, frame),
      });
      return socket;
    });
  }

  get isConnected(): boolean {
    return this.#sockets.some(({ isOpen }) => isOpen);
  }

  /** Ends when the signal aborts, the reader stops or the transport closes. */
  req(filters: readonly NostrFilter[], { signal }: { signal?: AbortSignal } = {}): AsyncGenerator<Nip46Frame, void> {
    const id = randomId();
    const frames = new MessageQueue<Nip46Frame>();
    const requests = new Map(
      this.#sockets.map((socket) => [socket, new StandingRequest(() => socket.send(['REQ', id, ...filters]))]),
    );
    const end = () => {
      frames.finish();
      for (const request of requests.values()) request.end();
      if (this.#subscriptions.delete(id)) this.#sockets.forEach((socket) => socket.send(['CLOSE', id]));
    };
    if (signal?.aborted) frames.finish();
    else {
      this.#connect();
      signal?.addEventListener('abort', end, { once: true });
      this.#subscriptions.set(id, { requests, frames, seen: new BoundedSet<string>(MAX_SEEN) });
      for (const [socket, request] of requests) if (socket.isOpen) request.begin();
    }
    return readUntilEnd(frames, end);
  }

  /**
   * Resolves when one relay has accepted the event. Rejects when all relays have refused every copy, or when the signal
   * aborts.
   */
  event(event: NostrEvent, { signal, relay }: { signal?: AbortSignal; relay?: string } = {}): Promise<void> {
    const targets = relay === undefined ? this.#sockets : this.#sockets.filter(({ url }) => url === relay);
    if (relay !== undefined && targets.length === 0) return Promise.reject(new Error(`unknown relay ${relay}`));
    return new Promise((resolve, reject) => {
      const abort = () => publication.settle(new Error('publish aborted'));
      const publication: Publication = {
        event,
        targets,
        openCopies: new Map(),
        refusals: new Set(),
        settle: (error) => {
          signal?.removeEventListener('abort', abort);
          this.#publications.delete(publication);
          if (error) reject(error);
          else resolve();
        },
      };
      if (signal?.aborted) {
        abort();
        return;
      }
      signal?.addEventListener('abort', abort, { once: true });
      this.#publications.add(publication);
      this.#connect();
      targets.forEach((socket) => sendCopy(publication, socket));
    });
  }

  /** Notifies when a relay becomes reachable, or reachable again. */
  onOpen(listener: (relay: string) => void): Release {
    return this.#opened.subscribe(listener);
  }

  /**
   * Notifies when answers may have been missed: the user has returned to the app, or a relay serves a closed request
   * again.
   */
  onResume(listener: () => void): Release {
    return this.#resumed.subscribe(listener);
  }

  close(): void {
    this.#stopWatching?.();
    for (const socket of this.#sockets) socket.stop();
    for (const { settle } of this.#publications) settle(new Error('transport closed'));
    for (const { frames, requests } of this.#subscriptions.values()) {
      frames.finish();
      for (const request of requests.values()) request.end();
    }
    this.#subscriptions.clear();
  }

  #connect(): void {
    this.#stopWatching ??= this.#watchReturn();
    for (const socket of this.#sockets) socket.connect();
  }

  /** Requests made while the socket was closed haven't been sent yet. */
  #resumeOn(socket: Nip46RelaySocket): void {
    for (const { requests } of this.#subscriptions.values()) requests.get(socket)?.begin();
    for (const publication of this.#publications) {
      const { targets, refusals } = publication;
      if (targets.includes(socket) && !refusals.has(socket)) sendCopy(publication, socket);
    }
    this.#opened.notify(socket.url);
  }

  #receive(socket: Nip46RelaySocket, frame: RelayFrame): void {
    if (frame[0] === 'EVENT') {
      const subscription = this.#subscriptions.get(frame[1]);
      if (subscription?.seen.addNew(frame[2].id)) subscription.frames.push(frame);
    } else if (frame[0] === 'EOSE') {
      const subscription = this.#subscriptions.get(frame[1]);
      subscription?.frames.push(frame);
      if (subscription?.requests.get(socket)?.confirm()) this.#resumed.notify();
    } else if (frame[0] === 'CLOSED') {
      this.#subscriptions.get(frame[1])?.requests.get(socket)?.closed();
    } else if (frame[0] === 'OK') {
      const [, id, accepted, reason] = frame;
      for (const publication of [...this.#publications].filter(({ event }) => event.id === id)) {
        const { openCopies, refusals, targets, settle } = publication;
        const openCount = (openCopies.get(socket) ?? 1) - 1;
        openCopies.set(socket, openCount);
        if (accepted) settle();
        else if (openCount > 0 || asksForLogin(frame)) continue;
        else if (refusals.add(socket).size >= targets.length) settle(new Error(reason || 'rejected by every relay'));
      }
    }
  }

  #watchReturn(): Release {
    if (isNativePlatform()) {
      let leftMs: number | undefined;
      return onNativeEvent<{ isActive: boolean }>('App', 'appStateChange', ({ isActive }) => {
        if (!isActive) {
          leftMs = deviceMs();
          return;
        }
        const awayMs = leftMs === undefined ? 0 : deviceMs() - leftMs;
        leftMs = undefined;
        this.#resumed.notify();
        if (awayMs < DEAD_AFTER_AWAY_MS) return;
        syncLog('nip46', `resumed after ${Math.round(awayMs / 1_000)}s — recycling transport sockets`);
        for (const socket of this.#sockets) socket.recycle();
      });
    }
    if (typeof document === 'undefined') return () => {};
    const onVisibility = () => {
      if (document.visibilityState === 'visible') this.#resumed.notify();
    };
    document.addEventListener('visibilitychange', onVisibility);
    return () => document.removeEventListener('visibilitychange', onVisibility);
  }
}

function sendCopy({ event, openCopies }: Publication, socket: Nip46RelaySocket): void {
  if (socket.isOpen) openCopies.set(socket, (openCopies.get(socket) ?? 0) + 1);
  socket.send(['EVENT', event]);
}

async function* readUntilEnd(frames: MessageQueue<Nip46Frame>, end: Release): AsyncGenerator<Nip46Frame, void> {
  try {
    yield* frames.read();
  } finally {
    end();
  }
}
