/*
 * Prepares the room once and hands its two memory functions to the runner unchanged.
 */
import { longOpenRoom } from '../long-open-room.ts';

const { open, reloaded } = await longOpenRoom();

export default {
  name: 'memory of a room that has been open for 20,000 messages',
  figures: 'sizes',
  peer: 'after a reload',
  atMost: 1.3,
  ours: open.memory,
  theirs: reloaded.memory,
};
