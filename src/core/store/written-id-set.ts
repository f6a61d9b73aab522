import { BoundedSet } from '../bounded-set.ts';

const MAX_IDS = 20_000;

/** The ids written last: a relay sends many events again that are stored already. */
export class WrittenIdSet extends BoundedSet<string> {
  constructor() {
    super(MAX_IDS);
  }
}
