import { isWholeSince, type ScopeCursor } from '#src/community/sync/history/scope-cursor.ts';

/** Whether older messages of a channel are still being downloaded. Not the case for a channel without any messages. */
export const isDownloading = (cursor: ScopeCursor | undefined): boolean => !cursor || !isWholeSince(cursor, 0);
