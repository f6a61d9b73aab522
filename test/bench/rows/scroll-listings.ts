/*
 * Has `compareTimelines` pit the virtual card scene against its plain twin.
 */
import { compareTimelines } from '../compare-timelines.ts';

export default await compareTimelines(
  'scroll through 2,000 listed communities',
  'scroll-listings',
  'a plain grid with as many cards',
  'scroll-plain-listings',
);
