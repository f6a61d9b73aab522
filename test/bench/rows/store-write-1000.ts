/*
 * Exports the comparison for `writeThousand`, without an argument for a limit.
 */
import { compareEventStores } from '../compare-event-stores.ts';

export default await compareEventStores('store 1,000 events at once', 'writeThousand');
