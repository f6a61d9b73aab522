/*
 * Exports what `compareEventStores` resolves to for the `kindsSince` work.
 */
import { compareEventStores } from '../compare-event-stores.ts';

export default await compareEventStores('kinds since a time', 'kindsSince');
