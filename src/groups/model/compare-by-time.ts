import { compareTexts } from '#src/core/compare-texts.ts';
import type { Rumor } from '#src/core/contracts/events.ts';

type Dated = Pick<Rumor, 'id' | 'created_at'>;

/** Oldest first. Ids break ties, so that every device has the same order. */
export const compareByTime = (a: Dated, b: Dated): number => a.created_at - b.created_at || compareTexts(a.id, b.id);
