/*
 * Exports the comparison for `writeTens`, with 1.5 as an extra argument.
 */
import { compareEventStores } from '../compare-event-stores.ts';

export default await compareEventStores('store 10 events at once', 'writeTens', 1.5);
