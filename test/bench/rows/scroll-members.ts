/*
 * Has `compareTimelines` pit the member list against its plain twin.
 */
import { compareTimelines } from '../compare-timelines.ts';

export default await compareTimelines(
  'scroll through 5,000 members',
  'scroll-members',
  'a plain list with as many rows',
  'scroll-plain-members',
);
