import { expect, test } from 'vitest';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { buildPresenceRumor, parsePresence } from './presence-message.ts';
import { PresenceSessions } from './presence-sessions.ts';

const [ann, bob] = ['a', 'b'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey];
const everybody = () => true;

test('a member is online while any session is, and until 90 seconds after its last signal', () => {
  const sessions = new PresenceSessions();
  sessions.note(ann, { session: 'desk', state: 'away' }, 1, 0);
  sessions.note(ann, { session: 'phone', state: 'online' }, 1, 0);
  sessions.note(bob, { session: 'desk', state: 'away' }, 1, 0);
  expect([...sessions.snapshot(90_000, everybody)]).toEqual([
    [ann, 'online'],
    [bob, 'away'],
  ]);
  expect([...sessions.snapshot(90_001, everybody)]).toEqual([]);
  // A message that is received again later doesn't bring anyone back.
  expect(sessions.note(ann, { session: 'phone', state: 'online' }, 1, 100_000)).toBe(false);
  expect(sessions.note(ann, { session: 'phone', state: 'offline' }, 2, 100_000)).toBe(true);
  expect([...sessions.snapshot(100_000, everybody)]).toEqual([]);
});

test('PresenceSessions limits the sessions per member, and forgets former members', () => {
  const sessions = new PresenceSessions();
  sessions.note(ann, { session: 'first', state: 'online' }, 1, 0);
  for (let page = 1; page <= 8; page++) sessions.note(ann, { session: `${page}`, state: 'away' }, 1, page);
  expect(sessions.snapshot(10, everybody).get(ann)).toBe('away');
  expect([...sessions.snapshot(10, (pubkey) => pubkey !== ann)]).toEqual([]);
  expect([...sessions.snapshot(10, everybody)]).toEqual([]);
});

test.each([
  ['of this community', {}, true],
  ['of another community', { community: 'x' }, false],
  ['of another app', { app: 'x' }, false],
  ['with an unknown state', { state: 'busy' }, false],
  ['with an invalid session', { session: 'x' }, false],
])('parsePresence reads or rejects a message %s', (_, change, counts) => {
  const community = 'c'.repeat(64) as CommunityId;
  const message = { session: '0'.repeat(36), state: 'away' } as const;
  const rumor = buildPresenceRumor(community, message, ann, 1_000);
  const content = JSON.stringify({ ...(JSON.parse(rumor.content) as object), ...change });
  expect(parsePresence({ kind: rumor.kind, content }, community)).toEqual(counts ? message : undefined);
});
