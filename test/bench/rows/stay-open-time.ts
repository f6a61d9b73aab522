/*
 * Prepares the room once, then times a new message in both states of it.
 */
import { longOpenRoom } from '../long-open-room.ts';

const { open, reloaded } = await longOpenRoom();

export default {
  name: 'a new message in a room that has been open for 20,000',
  peer: 'after a reload',
  atMost: 1.3,
  ours: open.timeOfNew,
  theirs: reloaded.timeOfNew,
};
