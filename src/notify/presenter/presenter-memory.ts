import { BoundedSet } from '#src/core/bounded-set.ts';
import { onClockCorrected } from '#src/core/clock.ts';
import { activeSinceSecs } from '#src/core/config/active-account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { correctLines, isAbout, markedMs, markOf, MAX_LINES, type RoomLine } from '../text/room-lines.ts';
import { SOUND_WINDOW_MS, type RoomPast, type NotifyVerdict } from './judge-candidate.ts';
import { AnsweredConversations } from './answered-conversations.ts';
import { NotificationOutcomes } from './outcomes.ts';

const MAX_IDS = 512;
const MAX_SOUNDS_KEPT = 64;

interface Line extends RoomLine {
  readonly sentMs: number;
}

interface RoomMemory extends RoomPast {
  readonly eventIds: BoundedSet<string>;
  /** Identifies the same messages as their edits refer to them. */
  readonly marks: BoundedSet<string>;
  readonly readKey: string;
  /** The lines of the room's notification, newest last. */
  readonly lines: readonly Line[];
  /** The notification, if the page itself shows it and not the service worker. */
  readonly shown?: Notification;
}

/** What an account was notified about since this page began to use it. */
export class PresenterMemory {
  #startSecs = activeSinceSecs();
  readonly outcomes = new NotificationOutcomes();
  readonly answered: AnsweredConversations;
  readonly #rooms = new Map<string, RoomMemory>();

  constructor(self: Pubkey) {
    this.answered = new AnsweredConversations(self);
  }

  /** In relay time. */
  get startSecs(): number {
    return this.#startSecs;
  }

  /** Relay time may only be known later. */
  watchClock(): Release {
    return onClockCorrected((byMs) => {
      this.#startSecs += Math.round(byMs / 1000);
    });
  }

  readonly pastOf = (roomKey: string): RoomPast | undefined => this.#rooms.get(roomKey);

  noteNotified(candidate: NotifyCandidate, verdict: NotifyVerdict, atMs: number): void {
    for (const key of new Set([verdict.roomKey, verdict.tag])) this.#noteIn(key, candidate, verdict.readKey, atMs);
  }

  #noteIn(roomKey: string, candidate: NotifyCandidate, readKey: string, atMs: number): void {
    const { createdAt, eventId } = candidate;
    const past = this.#rooms.get(roomKey);
    const eventIds = past?.eventIds ?? new BoundedSet<string>(MAX_IDS);
    const marks = past?.marks ?? new BoundedSet<string>(MAX_IDS);
    if (eventId) eventIds.add(eventId);
    marks.add(markOf(candidate));
    const soundMs = [...(past?.soundMs.filter((ms) => atMs - ms < SOUND_WINDOW_MS) ?? []), atMs].slice(
      -MAX_SOUNDS_KEPT,
    );
    const lastSecs = Math.max(createdAt, past?.lastSecs ?? 0);
    this.#rooms.set(roomKey, { lines: [], ...past, eventIds, marks, soundMs, readKey, lastSecs });
  }

  addLine({ roomKey }: NotifyVerdict, line: Line): void {
    const room = this.#rooms.get(roomKey);
    if (room) this.#rooms.set(roomKey, { ...room, lines: newestLines([...room.lines, line]) });
  }

  /** Unread ones only. Includes those of the current notification, which may be older than this page. */
  linesOf({ roomKey }: NotifyVerdict, onScreen: readonly RoomLine[], readSecs: number): readonly RoomLine[] {
    const own = this.#rooms.get(roomKey)?.lines ?? [];
    const others = onScreen.filter(({ mark }) => !own.some((line) => line.mark === mark));
    const lines = [...others.map((line) => ({ ...line, sentMs: markedMs(line.mark) })), ...own];
    return newestLines(lines.filter(({ sentMs }) => Math.floor(sentMs / 1000) > readSecs));
  }

  /** Whether the user was notified about the message that this edit changes. */
  wasNotified(change: NotifyCandidate): boolean {
    const marks = this.#rooms.get(change.roomKey)?.marks ?? [];
    return [...marks].some((mark) => isAbout(mark, change));
  }

  /**
   * Updates the room's lines and returns the notification that the page itself shows, so that the caller can replace
   * it.
   */
  correct(correction: NotifyCandidate, text: string | undefined): Notification | undefined {
    const room = this.#rooms.get(correction.roomKey);
    if (room) this.#rooms.set(correction.roomKey, { ...room, lines: correctLines(room.lines, correction, text) });
    return room?.shown;
  }

  noteShown(roomKey: string, shown: Notification): void {
    const room = this.#rooms.get(roomKey);
    if (room) this.#rooms.set(roomKey, { ...room, shown });
  }

  /** Call it when the user has dismissed the notification or another has replaced it. */
  noteClosed(roomKey: string, closed: Notification): void {
    const room = this.#rooms.get(roomKey);
    if (room?.shown !== closed) return;
    const { shown: _, ...others } = room;
    this.#rooms.set(roomKey, others);
  }

  /** Resets rooms that have been read and closes their notifications. */
  forgetRead(getLastRead: (key: string) => number): void {
    for (const [key, { shown, ...room }] of this.#rooms) {
      if (!room.readKey || getLastRead(room.readKey) < room.lastSecs) continue;
      shown?.close();
      this.#rooms.set(key, { ...room, lines: [], soundMs: [] });
    }
  }
}

/** Sorted, because missed messages arrive from relays newest first. */
const newestLines = (lines: readonly Line[]): readonly Line[] =>
  lines.toSorted((a, b) => a.sentMs - b.sentMs).slice(-MAX_LINES);
