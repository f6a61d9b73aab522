import { foundTown } from '../town.ts';
import { type Visit, Visitor } from '../town-visits.ts';

const towns = {
  large: await foundTown({ members: 10_000, channels: 300, changes: 50 }, 'yuki', 'greta'),
  small: await foundTown({ members: 100, channels: 30, changes: 3 }, 'ines', 'bob'),
};
const names = { large: 'greta', small: 'bob' };
const peer = 'in one of 100 members, 30 channels and 3 changes';
/** Users notice a longer delay. */
const LONGER_MS = 200;
/** Many relays refuse longer messages. */
const MESSAGE_CHARS = 65_536;

type Size = keyof typeof towns;
const visitors: Partial<Record<Size, Visitor>> = {};
const visits: Visit[] = [];
const longest = { large: [0], small: [0] };
const firstVisits: Record<Size, Visit[]> = { large: [], small: [] };

const note = (size: Size, visit: Visit): number => {
  visits.push(visit);
  longest[size].push(visit.longestTaskMs);
  return visit.busyMs;
};

/** Single visits differ by up to a fifth. Keeps the last visitor's page open for the reloads. */
async function come(size: Size): Promise<number> {
  const busyMs: number[] = [];
  while (busyMs.length < 3) {
    await visitors[size]?.leave();
    const visitor = await Visitor.come(towns[size]);
    visitors[size] = visitor;
    const visit = await visitor.signIn(names[size]);
    firstVisits[size].push(visit);
    busyMs.push(note(size, visit));
  }
  return median(busyMs);
}

const reload = async (size: Size): Promise<number> => note(size, await visitors[size]!.reload());
const median = (values: readonly number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;
const usual = (size: Size, figure: 'firstMessagesMs' | 'loaded') =>
  median(firstVisits[size].map((visit) => visit[figure]));

export default [
  {
    name: 'first visit to a community of 10,000 members, 300 channels and 50 changes of keys',
    peer,
    atMost: 1.5,
    ours: () => come('large'),
    theirs: () => come('small'),
  },
  {
    name: 'its first messages',
    peer,
    atMost: 1.5,
    ours: () => usual('large', 'firstMessagesMs'),
    theirs: () => usual('small', 'firstMessagesMs'),
  },
  {
    name: 'what it has loaded 15 seconds later',
    figures: 'sizes',
    peer,
    atMost: 10,
    ours: () => usual('large', 'loaded'),
    theirs: () => usual('small', 'loaded'),
  },
  {
    name: 'its memory after some minutes',
    figures: 'sizes',
    peer,
    atMost: 3,
    ours: () => visitors.large!.memory(),
    theirs: () => visitors.small!.memory(),
  },
  {
    name: 'reload there',
    peer,
    atMost: 2,
    ours: () => reload('large'),
    theirs: () => reload('small'),
  },
  {
    name: 'longest time without a frame in these visits',
    peer: `${LONGER_MS} ms more than ${peer}`,
    atMost: 1,
    ours: () => median(longest.large),
    theirs: () => median(longest.small) + LONGER_MS,
  },
  {
    name: 'longest message to a relay',
    figures: 'sizes',
    peer: '64 KiB',
    atMost: 1,
    ours: async () => {
      // The owner has the keys of all private channels and requests updates of them.
      const owner = await Visitor.come(towns.large);
      visits.push(await owner.signIn('yuki'));
      await owner.leave();
      return Math.max(...visits.map(({ longestMessage }) => longestMessage));
    },
    theirs: () => MESSAGE_CHARS,
  },
];
