// Each channel and each view goes through the same events, and again whenever one more has come.
import { parseGitComment, parseGitStatusEvent, parseGitWorkItem } from '#src/core/nostr/git-tickets.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';

export const ticketIn = rememberPerRow(parseGitWorkItem);
export const commentIn = rememberPerRow(parseGitComment);
export const statusIn = rememberPerRow(parseGitStatusEvent);
