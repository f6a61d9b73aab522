import { BoundedSet } from '../bounded-set.ts';

/** Each id takes 100 bytes as long as the page is open, and duplicates come soon after each other. */
const MAX_IDS = 5_000;

/** The ids written last, because relays send many events again that are already stored. */
export class WrittenIdSet extends BoundedSet<string> {
  constructor() {
    super(MAX_IDS);
  }
}
