/*
 * Exports the comparison for `writeHundreds`, without an argument for a limit.
 */
import { compareEventStores } from '../compare-event-stores.ts';

export default await compareEventStores('store 100 events at once', 'writeHundreds');
