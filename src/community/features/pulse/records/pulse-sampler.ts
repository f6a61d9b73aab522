import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { HOUR } from '#src/core/time-format.ts';
import { EMPTY_SLOT, type PulseSlot, SLOT_SECS } from './pulse-record.ts';

export interface PulseSample {
  /** Unix seconds. */
  readonly at: number;
  /** Whether the sample is reliable: everybody who is missing is really offline. */
  readonly healthy: boolean;
  readonly online: ReadonlySet<Pubkey>;
  readonly rooms: ReadonlyMap<ChannelId, ReadonlySet<Pubkey>>;
  /** The community's number of members, or `undefined` if unknown. */
  readonly members: number | undefined;
}

export interface SampledHour {
  readonly start: number;
  readonly slots: readonly (PulseSlot | null)[];
}

const MAX_GAP_SECS = 75;

const hourOf = (secs: number): number => Math.floor(secs / HOUR) * HOUR;

/**
 * Adds up samples of the community's activity. The time between two of them counts if both are reliable and close
 * together.
 */
export class PulseSampler {
  readonly #retainHours: number;
  readonly #slots = new Map<number, PulseSlot>();
  readonly #dirty = new Set<number>();
  #previous: PulseSample | undefined;

  constructor(retainHours = 26) {
    this.#retainHours = retainHours;
  }

  sample(sample: PulseSample): void {
    const { at, healthy } = sample;
    const before = this.#previous;
    this.#previous = healthy ? sample : undefined;
    this.prune(at);
    if (healthy && before && at > before.at && at - before.at <= MAX_GAP_SECS) this.#count(before, sample);
  }

  /** Excludes the time until the next sample. */
  pause(): void {
    this.#previous = undefined;
  }

  prune(at: number): void {
    const oldest = hourOf(at) - (this.#retainHours - 1) * HOUR;
    for (const start of this.#slots.keys()) if (start < oldest) this.#slots.delete(start);
    for (const start of this.#dirty) if (start < oldest) this.#dirty.delete(start);
  }

  /** All hours with data, oldest first. */
  hours(): SampledHour[] {
    return [...new Set([...this.#slots.keys()].map(hourOf))].sort((a, b) => a - b).map((start) => this.hour(start));
  }

  hour(start: number): SampledHour {
    const slots = Array.from(
      { length: HOUR / SLOT_SECS },
      (_, index) => this.#slots.get(start + index * SLOT_SECS) ?? null,
    );
    return { start, slots };
  }

  /** Hours that have changed since they were published, oldest first. */
  dirtyHours(): number[] {
    return [...this.#dirty].sort((a, b) => a - b);
  }

  markClean(start: number): void {
    this.#dirty.delete(start);
  }

  #count(before: PulseSample, { at, members, online, rooms }: PulseSample): void {
    const [voiceBefore, voice] = [inVoice(before.rooms), inVoice(rooms)];
    const stayed = {
      online: countBoth(before.online, online),
      voice: countBoth(voiceBefore.people, voice.people),
      together: countBoth(voiceBefore.together, voice.together),
    };
    for (let from = before.at; from < at;) {
      const start = Math.floor(from / SLOT_SECS) * SLOT_SECS;
      const to = Math.min(at, start + SLOT_SECS);
      const isLast = to === at;
      const known = this.#slots.get(start) ?? EMPTY_SLOT;
      const secs = to - from;
      this.#slots.set(start, [
        known[0] + secs,
        known[1] + stayed.online * secs,
        known[2] + stayed.voice * secs,
        known[3] + stayed.together * secs,
        Math.max(known[4], isLast ? online.size : stayed.online),
        Math.max(known[5], isLast ? voice.people.size : stayed.voice),
        Math.max(known[6], isLast ? voice.rooms : Math.min(voiceBefore.rooms, voice.rooms)),
        isLast ? (members ?? known[7]) : known[7],
      ]);
      this.#dirty.add(hourOf(start));
      from = to;
    }
  }
}

const countBoth = (before: ReadonlySet<Pubkey>, now: ReadonlySet<Pubkey>): number =>
  [...now].filter((pubkey) => before.has(pubkey)).length;

function inVoice(rooms: PulseSample['rooms']) {
  const taken = [...rooms.values()].filter(({ size }) => size > 0);
  const peopleIn = (some: typeof taken) => new Set(some.flatMap((people) => [...people]));
  return { people: peopleIn(taken), together: peopleIn(taken.filter(({ size }) => size > 1)), rooms: taken.length };
}
