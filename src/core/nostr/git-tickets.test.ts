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
  ['its tag', [['subject', ' Too short ']], 'x', 'Too short'],
  ['the first words of its text', [['subject', '']], '\n\n  The cable \nis short', 'The cable'],
  ['neither', [], ' \n', '(no subject)'],
])('the subject of a ticket is %s', (_, tags, content, subject) =>
  expect(parseGitWorkItem(event(1621, tags, content))?.subject).toBe(subject),
);

test('a ticket has each label once, and only true repositories', () => {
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
    'an answer to an issue',
    [
      ['E', TICKET],
      ['K', '1621'],
    ],
    true,
  ],
  [
    'one with two roots',
    [
      ['E', TICKET],
      ['E', BEN],
      ['K', '1621'],
    ],
    false,
  ],
  [
    'one to a note',
    [
      ['E', TICKET],
      ['K', '1'],
    ],
    false,
  ],
])('whether %s is a comment', (_, tags, expected) =>
  expect(parseGitComment(event(1111, tags))?.ticketId === TICKET).toBe(expected),
);

test.each([
  [
    'names its root',
    [
      ['e', TICKET, '', 'root'],
      ['e', BEN, '', 'reply'],
    ],
    true,
  ],
  ['names one event', [['e', TICKET]], true],
  [
    'names two',
    [
      ['e', TICKET],
      ['e', BEN],
    ],
    false,
  ],
  ['only answers', [['e', TICKET, '', 'reply']], false],
])('a status that %s', (_, tags, expected) =>
  expect(parseGitStatusEvent(event(1632, tags))?.ticketId === TICKET).toBe(expected),
);
