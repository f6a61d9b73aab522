/*
 * Times messages from one member's page to another's, and the bare way beside it. All three are
 * opened once and used again in each run.
 */
import { openBareWay } from '../bare-way.ts';
import { arrive, crossing } from '../chat.ts';

const [writer, reader, bareWay] = await Promise.all([arrive('ines'), arrive('tomas'), openBareWay()]);

/** For information only, because real relays are further away. */
export default {
  name: 'from Enter to the screen of another member, over a relay on this machine',
  peer: 'the same bytes over the same relay to a page that draws one line',
  ours: () => crossing(writer, reader),
  theirs: bareWay,
};
