import { useEffect } from 'react';
import { translate } from '#src/i18n/translate.ts';
import { beginSyncActivity } from '#src/core/sync/sync-activity.ts';

const LABELS = {
  older: { id: 'messageTimeline.olderMessages', defaultMessage: 'older messages' },
  newer: { id: 'messageTimeline.newerMessages', defaultMessage: 'newer messages' },
};

/** Lists the loading of a history page among the background activities. */
export function useLoadingActivity(side: keyof typeof LABELS, isLoading = false): void {
  useEffect(() => {
    if (!isLoading) return undefined;
    const activity = beginSyncActivity(translate(LABELS[side]));
    return () => activity.end();
  }, [side, isLoading]);
}
