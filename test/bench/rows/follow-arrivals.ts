import { compareTimelines } from '../compare-timelines.ts';

export default await compareTimelines('type while 50 messages arrive a second', 'typing in a quiet room', 'type');
