import { compareTimelines } from '../compare-timelines.ts';

export default await compareTimelines('scroll through 10,000 messages', 'a plain page with as many rows', 'scroll');
