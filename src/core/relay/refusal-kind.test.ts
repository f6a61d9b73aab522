import { expect, test } from 'vitest';
import { isDateReason, type RefusalKind, refusalKindOf } from './refusal-kind.ts';

test.each<[string, RefusalKind, 'maybe its date'?]>([
  ['rate-limited: slow down there chief', 'busy'],
  ['error: server is busy, please try again', 'busy'],
  ['auth-required: we only accept events from registered users', 'login'],
  ['restricted: you are not allowed to write here', 'members'],
  ['invalid: event too large: 70123', 'size', 'maybe its date'],
  ['error: max message size exceeded', 'size'],
  ['replaced: have newer event', 'obsolete'],
  ['deleted: user requested deletion', 'obsolete'],
  ['blocked: this event has been deleted', 'obsolete'],
  ['error: event already deleted by its author', 'obsolete'],
  ['blocked: your account was deleted', 'final'],
  ['blocked: pubkey not admitted', 'final'],
  ['pow: 25 bits needed', 'final'],
  ['mute: no one was listening to your ephemeral event', 'final'],
  ['Duplicate: already have this event', 'final'],
  ['invalid: event creation date is too far off from the current time', 'final', 'maybe its date'],
  ['invalid: created_at too early', 'final', 'maybe its date'],
  ['error: event is too old', 'date', 'maybe its date'],
  ['the timestamp is too far in the future', 'date', 'maybe its date'],
  ['error: could not connect to the database', 'other'],
  ['no, thanks', 'other'],
  ['', 'other'],
])('a relay that says "%s" has refused the event as: %s', (reason, kind, date) => {
  expect([refusalKindOf(reason), isDateReason(reason)]).toEqual([kind, date !== undefined]);
});
