/*
 * Pits the app's timeline against a page rendering every row.
 */
import { compareTimelines } from '../compare-timelines.ts';

export default await compareTimelines(
  'scroll through 10,000 messages',
  'scroll-timeline',
  'a plain page with as many rows',
  'scroll-plain-page',
);
