/*
 * Builds two towns that differ only in their number of members, signs in to each and reloads, then
 * compares the cost of three kinds of events. All rows share the two open pages.
 */
import { foundTown } from '../town.ts';
import { Visitor } from '../town-visits.ts';

// Measured on the owners' pages, because they do the most work for each event.
const [large, small] = [
  await foundTown({ members: 10_000, channels: 30, changes: 3 }, 'lin', 'sven'),
  await foundTown({ members: 100, channels: 30, changes: 3 }, 'ines', 'bob'),
];
const [inLarge, inSmall] = [await Visitor.come(large), await Visitor.come(small)];
await Promise.all([inLarge.signIn('lin'), inSmall.signIn('ines')]);
// The reload has to follow the sign-in, and it ends before any cost is measured.
await Promise.all([inLarge.reload(), inSmall.reload()]);

export default (['message', 'join', 'role'] as const).map((kind) => ({
  name: `what a new ${kind} costs the page of an owner of 10,000 members`,
  peer: 'it costs among 100',
  atMost: 1.5,
  ours: () => inLarge.costOf(kind),
  theirs: () => inSmall.costOf(kind),
}));
