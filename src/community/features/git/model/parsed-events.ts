// Parses each event only once, although every channel and view reads the same events after each change.
import { parseGitComment, parseGitStatusEvent, parseGitWorkItem } from '#src/core/nostr/git-tickets.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';

export const ticketIn = rememberPerRow(parseGitWorkItem);
export const commentIn = rememberPerRow(parseGitComment);
export const statusIn = rememberPerRow(parseGitStatusEvent);
