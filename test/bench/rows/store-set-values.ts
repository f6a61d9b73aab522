import { compareEventStores } from '../compare-event-stores.ts';

/** Also tells the other tabs. */
export default await compareEventStores('store 10 values by key', 'setTens', 1.5);
