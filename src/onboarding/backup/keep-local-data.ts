import { useEffect } from 'react';
import { keepEntriesOnlyHere } from '#src/core/store/entries-only-here.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { wipeAfterClearing } from '../logout/wipe-after-clearing.ts';

const DRAFTS_LOST = messageDescriptor({
  id: 'keepLocalData.draftsLost',
  defaultMessage:
    'This browser has deleted what this app had stored, probably because the device was full. Any drafts and unsent messages from earlier visits are lost.',
});

/**
 * If the browser deletes the databases of the open page, nothing is lost, unless the user wants that. What the page
 * hasn't read by then is reported as lost.
 */
export function KeepLocalData(): null {
  useEffect(() => {
    const stopWatching = wipeAfterClearing(); // First, because the next line may restore something.
    void keepEntriesOnlyHere().then((isLost) => isLost && toast({ title: translate(DRAFTS_LOST), duration: Infinity }));
    return stopWatching;
  }, []);
  return null;
}
