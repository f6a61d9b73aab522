import { expect, test } from 'vitest';
import { parseRepositoryAddress } from '#src/core/nostr/repository-address.ts';
import { ciOverallOutcome, ciSummary, collectCiRuns, groupCiRunsByWorkflow } from './ci-runs.ts';
import { buildGitActivityFeed } from './git-activities.ts';
import { viewTickets } from './ticket-view.ts';

const [OWNER, ANN, BEN, EVE] = ['a', 'b', 'd', 'e'].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
];
const COORDINATE = `30617:${OWNER}:boats`;
const address = parseRepositoryAddress(COORDINATE)!;
const idOf = (name: string) => Buffer.from(name).toString('hex').padEnd(64, '0');

const event = (name: string, pubkey: string, kind: number, created_at: number, tags: string[][]) => ({
  id: idOf(name),
  pubkey,
  kind,
  created_at,
  tags,
  content: '',
});
const issue = (name: string, secs: number) => event(name, ANN, 1621, secs, [['a', COORDINATE]]);
const comment = (name: string, on: string, secs: number, by = BEN) =>
  event(name, by, 1111, secs, [
    ['E', idOf(on)],
    ['K', '1621'],
  ]);
const status = (name: string, on: string, by: string, kind: number, secs: number) =>
  event(name, by, kind, secs, [['e', idOf(on), '', 'root']]);
const deletion = (name: string, of: string, by: string) => event(name, by, 5, 99, [['e', idOf(of)]]);
const announcement = (secs: number, maintainers: string[]) =>
  event(`r${secs}`, OWNER, 30617, secs, [
    ['d', 'boats'],
    ['maintainers', ...maintainers],
  ]);
const keysOf = (events: ReturnType<typeof event>[], attachments: Parameters<typeof buildGitActivityFeed>[1]) =>
  buildGitActivityFeed(events, attachments).map(({ createdAt, type }) => `${type} ${createdAt}`);

test('buildGitActivityFeed returns what happened while the repository was attached, newest first', () => {
  const events = [
    issue('before', 5),
    issue('during', 12),
    comment('late', 'before', 13),
    issue('between', 25),
    comment('again', 'between', 31),
    comment('gone', 'during', 14),
    deletion('x', 'gone', BEN),
    comment('kept', 'during', 15),
    deletion('y', 'kept', EVE),
  ];
  const windows = [
    { address, attachedAt: 10, detachedAt: 20 },
    { address, attachedAt: 30 },
  ];
  expect(keysOf(events, windows)).toEqual(['comment 31', 'comment 15', 'comment 13', 'ticket-opened 12']);
});

test.each([
  ['its author closes it', [status('s', 't', ANN, 1632, 5)], 'closed'],
  ['another user closes it', [status('s', 't', EVE, 1632, 5)], 'open'],
  ['a maintainer reopens it', [status('s', 't', ANN, 1632, 5), status('u', 't', BEN, 1630, 6)], 'open'],
  ['a former maintainer reopens it', [status('s', 't', ANN, 1632, 5), status('u', 't', EVE, 1630, 6)], 'closed'],
  [
    'two users change it in the same second',
    [status('b', 't', ANN, 1632, 5), status('a', 't', BEN, 1631, 5)],
    'resolved',
  ],
  ['its closing is deleted', [status('s', 't', ANN, 1632, 5), deletion('x', 's', ANN)], 'open'],
])('viewTickets returns the status of a ticket after %s', (_, statuses, expected) => {
  const events = [issue('t', 1), announcement(1, [EVE]), announcement(2, [BEN]), ...statuses];
  expect(viewTickets(events, new Set([COORDINATE]))[0]?.status).toBe(expected);
});

const run = (name: string, kind: number, secs: number, tags: string[][]) =>
  event(name, BEN, kind, secs, [['a', COORDINATE], ['c', 'f00'], ...tags]);

test('collectCiRuns returns each run once, and prefers its result to later status reports', () => {
  const runs = collectCiRuns([
    run('end', 9842, 5, [
      ['w', 'ci/test.yml'],
      ['conclusion', 'timed_out'],
      ['q', idOf('job')],
    ]),
    run('report', 39842, 9, [
      ['w', 'ci/test.yml'],
      ['status', 'queued'],
    ]),
    run('other', 39842, 7, [
      ['w', 'ci/lint.YAML'],
      ['status', 'whatever'],
    ]),
    event('job', EVE, 9841, 4, [
      ['job', 'tests'],
      ['logs', 'javascript:alert(1)'],
    ]),
  ]);
  expect(runs.map(({ id }) => id)).toEqual([idOf('other'), idOf('end')]);
  expect(runs[1]?.jobs[0]?.result).toMatchObject({ job: 'tests', logs: undefined });
  const groups = groupCiRunsByWorkflow(runs);
  expect(groups.map(({ name }) => name)).toEqual(['lint', 'test']);
  expect([ciOverallOutcome(groups), ciSummary(groups)]).toEqual(['failure', { failing: 1, running: 1, passing: 0 }]);
});
