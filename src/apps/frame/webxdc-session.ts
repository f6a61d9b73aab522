// One app in its conversation: which updates it has been told, and whom it plays with in real time.
import type { Release } from '#src/core/contracts/release.ts';
import type { MiniAppSync, UpdateNotes, WebxdcStateUpdate } from '../types.ts';

/** An update as apps get it. */
export interface ReceivedUpdate extends WebxdcStateUpdate {
  /** From 1. */
  readonly serial: number;
  /** Of the newest update there is. */
  readonly max_serial: number;
}

export type UpdateListener = (update: ReceivedUpdate) => void;

export interface RealtimeChannel {
  /** Replaces the one before. */
  readonly setListener: (listener: (bytes: Uint8Array) => void) => void;
  /** Throws when it is too much for one message, before anything is made of it. */
  readonly send: (bytes: ArrayLike<number>) => void;
  readonly leave: () => void;
}

const MAX_REALTIME_BYTES = 128_000;

export type WebxdcSession = ReturnType<typeof createWebxdcSession>;

export function createWebxdcSession(first: MiniAppSync) {
  let sync = first;
  let serials = new WeakMap<WebxdcStateUpdate, number>();
  let lastSerial = 0;
  let listener: UpdateListener | undefined;
  let current: { readonly channel: RealtimeChannel; readonly subscribe: () => void } | undefined;

  /** The list can lose its oldest updates and get others in between, so their places don't tell which are new. */
  const countUpdates = () => {
    for (const update of sync.stateUpdates) if (!serials.has(update)) serials.set(update, ++lastSerial);
  };
  const received = (): ReceivedUpdate[] => {
    countUpdates();
    return sync.stateUpdates.map((update) => receivedUpdate(update, serials.get(update)!, lastSerial));
  };
  const tellAfter = (serial: number) => {
    for (const update of received()) if (update.serial > serial) listener?.(update);
  };

  return {
    /** What the conversation has now. */
    follow(next: MiniAppSync): void {
      const hasMoved = next.onRealtime !== sync.onRealtime;
      const told = lastSerial;
      sync = next;
      if (hasMoved) current?.subscribe();
      // Whoever comes later gets the whole list in its order.
      if (listener) tellAfter(told);
    },
    sendUpdate({ payload, ...notes }: WebxdcStateUpdate): void {
      sync.sendState(payload, textsOf(notes));
    },
    /** There is one listener. It gets what came after `serial` at once, and then what comes. */
    setUpdateListener(next: UpdateListener, serial = 0): void {
      listener = next;
      serials = new WeakMap();
      lastSerial = 0;
      countUpdates();
      // An app may remember more than the list holds still.
      lastSerial = Math.max(lastSerial, serial);
      tellAfter(serial);
    },
    getAllUpdates: (): Promise<readonly ReceivedUpdate[]> => Promise.resolve(received()),
    /** The one before is left. */
    joinRealtimeChannel(): RealtimeChannel {
      current?.channel.leave();
      let hear: ((bytes: Uint8Array) => void) | undefined;
      let release: Release | undefined;
      const subscribe = () => {
        release?.();
        release = sync.onRealtime((bytes) => hear?.(bytes));
      };
      const channel: RealtimeChannel = {
        setListener: (next) => {
          hear = next;
        },
        send(bytes) {
          if (current?.channel !== channel) return;
          if (bytes.length > MAX_REALTIME_BYTES) throw new Error('Realtime payload exceeds 128,000 byte limit');
          sync.sendRealtime(Uint8Array.from(bytes));
        },
        leave() {
          hear = undefined;
          release?.();
          if (current?.channel === channel) current = undefined;
        },
      };
      current = { channel, subscribe };
      subscribe();
      return channel;
    },
    realtimeReady: (): Promise<void> => sync.realtimeReady?.() ?? Promise.resolve(),
  };
}

const receivedUpdate = ({ payload, ...notes }: WebxdcStateUpdate, serial: number, max: number): ReceivedUpdate => ({
  payload,
  serial,
  max_serial: max,
  ...textsOf(notes),
});

/** Without those that say nothing. Apps may send anything in their place. */
const textsOf = ({ document, info, summary }: UpdateNotes): UpdateNotes =>
  Object.fromEntries(
    Object.entries({ info, document, summary }).filter(([, text]) => typeof text === 'string' && text !== ''),
  );
