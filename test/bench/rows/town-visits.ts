/*
 * Compares visits to a large and a small town by busy time, loading, memory and message length.
 * The rows depend on each other: `runRow` measures them in array order, `come` in the first row
 * fills the shared arrays and leaves a signed-in page for each size, and later rows read those
 * arrays or use those pages.
 */
import { foundTown } from '../town.ts';
import { timeFirstVisit, type Visit, Visitor } from '../town-visits.ts';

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
/**
 * Holds the page that `come` opened last for each size. The reload and memory rows rely on it with
 * `!`, so they must stay below the first row.
 */
const visitors: Partial<Record<Size, Visitor>> = {};
const visits: Visit[] = [];
/** Of first visits and of reloads, which have shorter ones. */
const longest: Record<Size, Record<'first' | 'reload', number[]>> = {
  large: { first: [], reload: [] },
  small: { first: [], reload: [] },
};
/**
 * Each `come` adds three entries. Those of the warm-up round stay in, although the runner drops
 * its ratio.
 */
const firstVisits: Record<Size, Awaited<ReturnType<typeof timeFirstVisit>>[]> = { large: [], small: [] };
const loaded: Record<Size, number[]> = { large: [], small: [] };

/**
 * Records the visit for the rows below and returns its busy time, which is the figure of the
 * reload row.
 */
const note = (size: Size, kind: 'first' | 'reload', visit: Visit): number => {
  visits.push(visit);
  longest[size][kind].push(visit.longestTaskMs);
  return visit.busyMs;
};

/** Single visits differ by up to a fifth. The page of another visitor stays open for the reloads. */
async function come(size: Size): Promise<number> {
  const visitsNow = [];
  while (visitsNow.length < 3) visitsNow.push(await timeFirstVisit(towns[size], names[size]));
  firstVisits[size].push(...visitsNow);
  // Must come before the next assignment, which drops the only reference to the previous page.
  await visitors[size]?.leave();
  visitors[size] = await Visitor.come(towns[size]);
  const visit = await visitors[size].signIn(names[size]);
  note(size, 'first', visit);
  loaded[size].push(visit.loaded);
  return median(visitsNow.map(({ busyMs }) => busyMs));
}

const reload = async (size: Size): Promise<number> => note(size, 'reload', await visitors[size]!.reload());
/**
 * Takes the upper middle value of an even number: of 4 values, the one at index 2. An empty list
 * gives 0.
 */
const median = (values: readonly number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;
/**
 * The medians are taken apart, so that short reloads can't hide long first visits: 180 and 90 ms
 * give 180.
 */
const longestOf = (size: Size) => Math.max(median(longest[size].first), median(longest[size].reload));
const firstMessages = (size: Size) => median(firstVisits[size].map(({ firstMessagesMs }) => firstMessagesMs));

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
    ours: () => firstMessages('large'),
    theirs: () => firstMessages('small'),
  },
  {
    name: 'what it has loaded 15 seconds later',
    figures: 'sizes',
    peer,
    atMost: 10,
    ours: () => median(loaded.large),
    theirs: () => median(loaded.small),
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
    ours: () => longestOf('large'),
    theirs: () => longestOf('small') + LONGER_MS,
  },
  {
    name: 'longest message to a relay',
    figures: 'sizes',
    peer: '64 KiB',
    atMost: 1,
    ours: async () => {
      // The owner has the keys of all private channels and requests updates of them.
      const owner = await Visitor.come(towns.large);
      // Goes straight into `visits` and not through `note`, so the owner's visit doesn't change
      // the figures for frames.
      visits.push(await owner.signIn('yuki'));
      await owner.leave();
      return Math.max(...visits.map(({ longestMessage }) => longestMessage));
    },
    theirs: () => MESSAGE_CHARS,
  },
];
