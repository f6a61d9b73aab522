// Plans which messages are written during the absence, and which relays get them. It depends only on the seed.
import type { MemberName } from '../network/seed-members.ts';
import { seededRandom } from './seeded-random.ts';

/** In addition to the main chat. Nobody writes in the last one. */
export const ROOMS = Array.from({ length: 20 }, (_, at) => `Bay ${String(at + 1).padStart(2, '0')}`);
export const MAIN_CHAT = 'chat';
const BUSY_ROOMS = ROOMS.slice(0, -1);

export const READERS = ['alice', 'bob', 'ines'] as const satisfies readonly MemberName[];
export const WRITERS = ['owner', 'tomas', 'yuki', 'farid', 'greta', 'lin'] as const satisfies readonly MemberName[];

export interface PlannedMessage {
  readonly channel: string;
  readonly by: MemberName;
  /** Unique. */
  readonly text: string;
  readonly mentions?: MemberName;
  /** The only relay that gets the message. If undefined, all do. */
  readonly relay?: number;
}

export interface Absence {
  /** The maximum number of events that each relay returns for a filter. */
  readonly limits: readonly number[];
  readonly requestsPerMinute: number;
  readonly messages: readonly PlannedMessage[];
}

const WORDS = 'rain gust cable mast roof bolt rope valve lamp gull ladder fuse tar rust sail copper'.split(' ');
const STRICT_SHARE = 0.2;
const MENTION_SHARE = 0.01;
const SINGLE_RELAY_SHARE = 0.1;
const MAIN_CHAT_SHARE = 0.1;

export function planAbsence(seed: number, count: number, relayCount: number): Absence {
  const random = seededRandom(seed);
  const below = (limit: number) => Math.floor(random() * limit);
  const pick = <Item>(items: readonly Item[]) => items[below(items.length)]!;
  const limited = below(relayCount);
  return {
    limits: Array.from({ length: relayCount }, (_, at) => pick(at === limited ? [100, 500] : [100, 500, Infinity])),
    requestsPerMinute: random() < STRICT_SHARE ? 10 : Infinity,
    messages: Array.from({ length: count }, (_, at) => ({
      channel: random() < MAIN_CHAT_SHARE ? MAIN_CHAT : pick(BUSY_ROOMS),
      by: pick(WRITERS),
      text: `Storm ${String(at + 1).padStart(4, '0')} ${pick(WORDS)} ${pick(WORDS)}`,
      ...(random() < MENTION_SHARE && { mentions: pick(READERS) }),
      ...(random() < SINGLE_RELAY_SHARE && { relay: below(relayCount) }),
    })),
  };
}
