import { isWholeSince, type ScopeCursor } from '#src/community/sync/history/scope-cursor.ts';

/** Whether older messages of a channel are still on their way. Of one in which nobody has written yet, none are. */
export const isDownloading = (cursor: ScopeCursor | undefined): boolean => !cursor || !isWholeSince(cursor, 0);
