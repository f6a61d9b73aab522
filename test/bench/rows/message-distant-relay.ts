/*
 * Times a message between two members and the same way through a bare page, both with relays that
 * answer late. The pages arrive before any delay is set.
 */
import { openBareWay } from '../bare-way.ts';
import { arrive, crossing, openChat } from '../chat.ts';

/** The latency of a typical relay on the same continent. */
const DISTANCE_MS = 40;

const { network } = await openChat();
const [writer, reader, bareWay] = await Promise.all([arrive('ines'), arrive('tomas'), openBareWay()]);

const fromAfar = (measure: () => Promise<number>) => async () => {
  for (const relay of network.relays) relay.script({ delayMs: DISTANCE_MS });
  try {
    return await measure();
  } finally {
    // The delay ends after a failed measurement too, so it cannot slow down what follows.
    for (const relay of network.relays) relay.script();
  }
};

export default {
  name: `from Enter to the screen of another member, over a relay ${DISTANCE_MS} ms away`,
  peer: 'the same bytes over the same relay to a page that draws one line',
  atMost: 1.5,
  ours: fromAfar(() => crossing(writer, reader)),
  theirs: fromAfar(bareWay),
};
