/*
 * Opens two pairs of pages, one in private and one in a channel, and times a message across each
 * pair.
 */
import { arrive, arriveInPrivate, crossing } from '../chat.ts';

const [[writer, reader], inChannel, fromChannel] = await Promise.all([
  arriveInPrivate('ines', 'tomas'),
  arrive('ines'),
  arrive('tomas'),
]);

export default {
  name: 'from Enter to the screen of the other person, in private',
  peer: 'the same in a channel',
  atMost: 1.2,
  ours: () => crossing(writer, reader),
  theirs: () => crossing(inChannel, fromChannel),
};
