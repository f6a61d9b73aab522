import { syncLog } from '#src/core/debug/sync-log.ts';
import { relayMessageSchema, type RelayFrame } from '#src/core/relay/relay-frames.ts';
import { signNobodysLogin } from '#src/core/relay/stream-auth.ts';

interface SocketOwner {
  /** Also called after a login, because everything sent before it was refused. */
  readonly onOpen: () => void;
  readonly onFrame: (frame: RelayFrame) => void;
}

const FIRST_RETRY_MS = 1_000;
/** The user may be waiting for the signer, so the pauses stay short. */
const MAX_DOUBLINGS = 3;

/**
 * The connection to one relay of a remote signer. After the first `connect`, a lost socket is replaced until `stop`.
 */
export class Nip46RelaySocket {
  readonly url: string;
  readonly #owner: SocketOwner;
  #socket: WebSocket | undefined;
  #isOpen = false;
  /** The challenge to sign for a login. Each one is answered once. */
  #challenge: string | undefined;
  #mustLogIn = false;
  #failures = 0;
  #retry: ReturnType<typeof setTimeout> | undefined;
  #stopped = false;

  constructor(url: string, owner: SocketOwner) {
    this.url = url;
    this.#owner = owner;
  }

  get isOpen(): boolean {
    return this.#isOpen;
  }

  connect(): void {
    if (this.#stopped || this.#socket || this.#retry !== undefined) return;
    let socket: WebSocket;
    try {
      socket = new WebSocket(this.url);
    } catch {
      this.#retryLater(); // A URL that the browser refuses is treated like an unreachable relay.
      return;
    }
    this.#socket = socket;
    socket.onopen = () => {
      syncLog('nip46', `transport socket open: ${this.url}`);
      this.#failures = 0;
      this.#isOpen = true;
      this.#owner.onOpen();
    };
    socket.onmessage = ({ data }) => {
      const frame = relayMessageSchema.safeParse(data);
      if (!frame.success) return;
      this.#owner.onFrame(frame.data);
      this.#logInIfAsked(frame.data);
    };
    socket.onclose = () => this.recycle();
    socket.onerror = () => {}; // `onclose` follows.
  }

  /** Does nothing while the socket is closed: its owner is notified when it opens. */
  send(frame: readonly unknown[]): void {
    if (!this.#isOpen) return;
    try {
      this.#socket?.send(JSON.stringify(frame));
    } catch {
      // The socket is closing; the next one gets the frame.
    }
  }

  /** Replaces the socket. After a long suspension it can be dead without having noticed. */
  recycle(): void {
    if (!this.#socket) return;
    syncLog('nip46', `transport socket closed: ${this.url} — reconnecting`);
    this.#drop();
    this.#retryLater();
  }

  stop(): void {
    this.#stopped = true;
    clearTimeout(this.#retry);
    this.#drop();
  }

  /** Some relays require a login (NIP-42). The challenge can come before or after the first refusal. */
  #logInIfAsked(frame: RelayFrame): void {
    if (frame[0] === 'AUTH') this.#challenge = frame[1];
    else if (asksForLogin(frame)) this.#mustLogIn = true;
    if (!this.#challenge || !this.#mustLogIn) return;
    this.send(['AUTH', signNobodysLogin(this.#challenge, this.url)]);
    this.#challenge = undefined;
    this.#owner.onOpen();
  }

  #retryLater(): void {
    if (this.#stopped) return;
    const pauseMs = FIRST_RETRY_MS * 2 ** Math.min(this.#failures, MAX_DOUBLINGS);
    this.#failures++;
    this.#retry = setTimeout(() => {
      this.#retry = undefined;
      this.connect();
    }, pauseMs);
  }

  #drop(): void {
    const socket = this.#socket;
    this.#socket = undefined;
    this.#isOpen = false;
    this.#challenge = undefined;
    this.#mustLogIn = false;
    if (!socket) return;
    socket.onopen = socket.onmessage = socket.onclose = null;
    socket.close();
  }
}

/** Whether the relay refuses something only because of a missing login. */
export const asksForLogin = (frame: RelayFrame): boolean => {
  const reason = frame[0] === 'CLOSED' ? frame[2] : frame[0] === 'OK' && !frame[2] ? frame[3] : '';
  return reason.startsWith('auth-required:');
};
