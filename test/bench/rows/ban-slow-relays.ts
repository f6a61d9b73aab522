import { type Ban, openSlowTown } from '../slow-ban.ts';

const ban = await openSlowTown();
let last: Ban;

export default [
  {
    name: 'ban somebody from 1,000 on relays that take 100 events in 5 s, by a page that is closed on the way',
    peer: 'the relays need for as many events',
    atMost: 2,
    ours: async () => (last = await ban()).tookMs,
    theirs: () => last.leastMs,
  },
  {
    name: 'parts of the new keys that an open page loads in three looks, on a line of 4 Mbit/s',
    figures: 'counts',
    peer: 'the relays have',
    // At the end of an answer, the app requests the events of its last second again.
    atMost: 1.5,
    ours: () => last.loaded,
    theirs: () => last.announced,
  },
];
