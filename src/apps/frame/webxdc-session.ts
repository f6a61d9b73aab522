// One app in its conversation: the updates it has received, and its real-time channel.
import type { Release } from '#src/core/contracts/release.ts';
import { createQueue } from '#src/core/create-queue.ts';
import type { ListedUpdate, MiniAppSync, UpdateNotes, WebxdcStateUpdate } from '../types.ts';
import { NO_SERIALS, numberAnew, numberArrivals, type Serials } from './serials/number-updates.ts';
import type { ChangeSerials } from './serials/stored-serials.ts';

/** An update as apps receive it. */
export interface ReceivedUpdate extends WebxdcStateUpdate {
  /** Starts at 1. */
  readonly serial: number;
  /** The serial of the newest update. */
  readonly max_serial: number;
}

export type UpdateListener = (update: ReceivedUpdate) => void;

export interface RealtimeChannel {
  /** Replaces the previous listener. */
  readonly setListener: (listener: (bytes: Uint8Array) => void) => void;
  /** Throws when the data is too long for one message. */
  readonly send: (bytes: Uint8Array) => void;
  readonly leave: () => void;
}

const MAX_REALTIME_BYTES = 128_000;

export type WebxdcSession = ReturnType<typeof createWebxdcSession>;

export function createWebxdcSession(first: MiniAppSync, changeSerials: ChangeSerials) {
  let sync = first;
  let listener: UpdateListener | undefined;
  /** The listener knows all updates up to this serial, including those that the list doesn't contain yet. */
  let knownSerial = 0;
  /** The ids of the listed updates that the listener has received or knows. */
  let delivered = new Set<string>();
  let current: { readonly channel: RealtimeChannel; readonly subscribe: () => void } | undefined;

  let serials = NO_SERIALS;
  let listing: Promise<readonly ReceivedUpdate[]> | undefined;

  // Apps receive updates in the order of their serials, so each step waits until earlier updates are numbered.
  const inTurn = createQueue(1);
  const number = async (plan: (before: Serials) => Serials) => {
    serials = await changeSerials(plan);
  };
  const numberNews = async (updates: readonly ListedUpdate[]) => {
    if (updates.some(({ id }) => !serials.byId.has(id)))
      await number((before) => numberArrivals(before, idsOf(updates)));
  };
  const received = ({ id, payload, ...notes }: ListedUpdate): ReceivedUpdate => ({
    payload,
    serial: serials.byId.get(id)!,
    max_serial: serials.highest,
    ...textsOf(notes),
  });
  const deliverNew = (updates: readonly ListedUpdate[]) => {
    const news = updates.filter(({ id }) => !delivered.has(id));
    for (const { id } of news) delivered.add(id);
    const unknown = news.map(received).filter(({ serial }) => serial > knownSerial);
    for (const update of unknown.toSorted((a, b) => a.serial - b.serial)) listener?.(update);
  };

  return {
    /** Passes the conversation's current updates. */
    follow(next: MiniAppSync): void {
      const hasMoved = next.onRealtime !== sync.onRealtime;
      sync = next;
      if (hasMoved) current?.subscribe();
      void inTurn(async () => {
        const { stateUpdates } = sync;
        if (!listener || stateUpdates.every(({ id }) => delivered.has(id))) return;
        await numberNews(stateUpdates);
        deliverNew(stateUpdates);
      });
    },
    sendUpdate({ payload, ...notes }: WebxdcStateUpdate): void {
      sync.sendState(payload, textsOf(notes));
    },
    /**
     * There is only one listener. It receives the updates after `serial` before this resolves, and new ones afterwards.
     */
    setUpdateListener: (next: UpdateListener, serial = 0): Promise<void> =>
      inTurn(async () => {
        const { stateUpdates } = sync;
        const ids = idsOf(stateUpdates);
        await number((before) => {
          if (serial <= 0) return numberAnew(before, ids);
          const numbered = numberArrivals(before, ids);
          // An app may know of more updates than this device.
          return serial > numbered.highest ? { ...numbered, highest: serial } : numbered;
        });
        listener = next;
        knownSerial = serial;
        delivered = new Set();
        deliverNew(stateUpdates);
      }),
    /** Calls during a request share its result, because apps can call this more often than the list can be computed. */
    getAllUpdates: (): Promise<readonly ReceivedUpdate[]> =>
      (listing ??= inTurn(async () => {
        const { stateUpdates } = sync;
        await numberNews(stateUpdates);
        listing = undefined;
        return stateUpdates.map(received);
      })),
    /** Leaves the previous channel. */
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
          // Copied, because a few bytes can belong to a large buffer.
          sync.sendRealtime(bytes.slice());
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

const idsOf = (updates: readonly ListedUpdate[]): string[] => updates.map(({ id }) => id);

/** Only non-empty strings, because apps may send any values. */
const textsOf = ({ document, info, summary }: UpdateNotes): UpdateNotes =>
  Object.fromEntries(
    Object.entries({ info, document, summary }).filter(([, text]) => typeof text === 'string' && text !== ''),
  );
