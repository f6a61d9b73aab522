import { expect, onTestFinished, test } from 'vitest';
import {
  dispatchNotifyCandidates,
  keepEarlyCandidates,
  type NotifyCandidate,
  onNotifyCandidates,
} from './notify-candidates.ts';

const candidate = (eventId: string, createdAt: number): NotifyCandidate => ({
  plane: 'dm',
  author: 'ana',
  createdAt,
  mention: true,
  kind: 14,
  eventId,
  roomKey: 'ana',
  readKey: 'ana',
  path: '/dm/ana',
});

test('a new message reaches the first receiver, however many old ones arrive after it', () => {
  onTestFinished(keepEarlyCandidates());
  dispatchNotifyCandidates([candidate('new', 1_000)]);
  for (let page = 0; page < 3; page++) {
    dispatchNotifyCandidates(Array.from({ length: 500 }, (_, at) => candidate(`${page} ${at}`, 900 - page)));
  }
  const received: string[] = [];
  onTestFinished(onNotifyCandidates((found) => received.push(...found.map(({ eventId }) => eventId))));
  expect(received).toContain('new');
});
