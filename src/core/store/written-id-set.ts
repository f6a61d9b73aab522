import { BoundedSet } from '../bounded-set.ts';

/** Each costs 100 bytes for as long as the page is open, and what comes again comes soon. */
const MAX_IDS = 5_000;

/** The ids written last: a relay sends many events again that are stored already. */
export class WrittenIdSet extends BoundedSet<string> {
  constructor() {
    super(MAX_IDS);
  }
}
