/*
 * Exports what `compareEventStores` resolves to for the `newestByAuthor` work.
 */
import { compareEventStores } from '../compare-event-stores.ts';

export default await compareEventStores('newest 50 by author and kind', 'newestByAuthor');
