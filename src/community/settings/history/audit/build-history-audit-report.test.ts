import { expect, test } from 'vitest';
import type { ChannelId, CommunityId, RelayUrl } from '#src/core/contracts/ids.ts';
import { buildHistoryAuditReport } from './build-history-audit-report.ts';
import type { ChannelSweep, ControlAuditSummary } from './types.ts';

const relaysWith = (...failures: readonly boolean[]) =>
  failures.map((failed, index) => ({ url: `wss://${index}.example` as RelayUrl, failed }));
const control: ControlAuditSummary = {
  incompleteEntities: [],
  truncated: false,
  quorum: true,
  relays: relaysWith(false, false, false),
  channelCount: 1,
  memberCount: 1,
};
const sweep: ChannelSweep = {
  channelIdHex: 'c1' as ChannelId,
  name: 'general',
  isPrivate: false,
  rows: [{ id: 'm1', epoch: 9n }],
  messageCount: 1,
  queriedEpochs: [9n, 10n],
  isExhausted: true,
  relays: relaysWith(false, false, false),
};
const report = (changes: { readonly control?: Partial<ControlAuditSummary>; readonly sweep?: Partial<ChannelSweep> }) =>
  buildHistoryAuditReport({
    communityIdHex: 'c0' as CommunityId,
    control: { ...control, ...changes.control },
    channels: [{ ...sweep, ...changes.sweep }],
    nowMs: 1,
  });

test.each<[string, Parameters<typeof report>[0], string[], string[]]>([
  ['everything', {}, [], []],
  [
    'no relays',
    { control: { relays: [], quorum: false } },
    [
      'the community has no readable relays',
      "too few of the community's relays answered the control sweep to trust coverage",
    ],
    [],
  ],
  [
    'one failed relay of three',
    { control: { relays: relaysWith(true, false, false) }, sweep: { relays: relaysWith(true, false, false) } },
    ['#general: a relay failed mid-sweep, leaving part of the channel unread'],
    ['1 relay(s) failed the control sweep (quorum still met)'],
  ],
  [
    'an empty channel that was not read to its end',
    { sweep: { rows: [], messageCount: 0, isExhausted: false } },
    ['#general: epoch(s) 10, 9 did not page to their floor'],
    [],
  ],
  [
    'gaps',
    {
      control: { incompleteEntities: ['e1'] },
      sweep: {
        rows: [
          { id: 'm1', epoch: 9n, replyTo: 'gone' },
          { id: 'm2', epoch: 9n, replyTo: 'gone' },
          { id: 'm3', epoch: 9n, edits: 'm1' },
        ],
      },
    },
    ['1 control entity is gap-held or unserved'],
    ['#general: 1 reference(s) to message(s) not in the collected history'],
  ],
])('buildHistoryAuditReport lists blockers and warnings for a history with %s', (_, changes, blockers, warnings) => {
  const built = report(changes);
  expect(built.blockers.map(({ detail }) => detail)).toEqual(blockers);
  expect(built.warnings.map(({ detail }) => detail)).toEqual(warnings);
  expect(built.ready).toBe(blockers.length === 0);
});
