/*
 * Compares typing in a busy room with typing in a quiet one.
 */
import { compareTimelines } from '../compare-timelines.ts';

export default await compareTimelines(
  'type while 50 messages a second arrive',
  'type-in-busy-room',
  'typing in a quiet room',
  'type-in-quiet-room',
);
