import { compareEventStores } from '../compare-event-stores.ts';

/** The app's side also notifies the other tabs. */
export default await compareEventStores('store 10 values by key', 'setTens', 1.5);
