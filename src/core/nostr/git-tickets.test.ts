import { expect, test } from 'vitest';
import { parseGitComment, parseGitStatusEvent, parseGitWorkItem } from './git-tickets.ts';

const [ANN, BEN, TICKET] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];
const event = (kind: number, tags: string[][], content = '') => ({
  id: TICKET,
  pubkey: ANN,
  kind,
  tags,
  content,
  created_at: 7,
});

test.each([
  ['the subject tag', [['subject', ' Too short ']], 'x', 'Too short'],
  ['the first line of the text', [['subject', '']], '\n\n  The cable \nis short', 'The cable'],
  ['neither', [], ' \n', '(no subject)'],
])('parseGitWorkItem takes the subject of a ticket from %s', (_, tags, content, subject) =>
  expect(parseGitWorkItem(event(1621, tags, content))?.subject).toBe(subject),
);

test('parseGitWorkItem returns each label once, and only valid repository addresses', () => {
  const tags = [
    ['t', 'Bug', 'UI'],
    ['t', 'bug '],
    ['a', `30617:${BEN}:boats:small`, 'wss://relay.example/'],
    ['a', `30617:${BEN.toUpperCase()}:boats`],
    ['a', `30618:${BEN}:boats`],
  ];
  const ticket = parseGitWorkItem(event(1618, tags));
  expect(ticket).toMatchObject({ type: 'pull-request', labels: ['bug', 'ui'] });
  expect(ticket?.repositoryAddresses).toMatchObject([{ identifier: 'boats:small', relayHint: 'wss://relay.example' }]);
});

test.each([
  [
    'a comment on an issue',
    [
      ['E', TICKET],
      ['K', '1621'],
    ],
    true,
  ],
  [
    'a comment with two roots',
    [
      ['E', TICKET],
      ['E', BEN],
      ['K', '1621'],
    ],
    false,
  ],
  [
    'a comment on a note',
    [
      ['E', TICKET],
      ['K', '1'],
    ],
    false,
  ],
])('parseGitComment accepts only a comment on a single ticket: %s', (_, tags, expected) =>
  expect(parseGitComment(event(1111, tags))?.ticketId === TICKET).toBe(expected),
);

test.each([
  [
    'a root tag and a reply tag',
    [
      ['e', TICKET, '', 'root'],
      ['e', BEN, '', 'reply'],
    ],
    true,
  ],
  ['one unmarked event tag', [['e', TICKET]], true],
  [
    'two unmarked event tags',
    [
      ['e', TICKET],
      ['e', BEN],
    ],
    false,
  ],
  ['only a reply tag', [['e', TICKET, '', 'reply']], false],
])('parseGitStatusEvent needs tags that identify one ticket: %s', (_, tags, expected) =>
  expect(parseGitStatusEvent(event(1632, tags))?.ticketId === TICKET).toBe(expected),
);
