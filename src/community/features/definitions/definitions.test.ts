import { expect, test } from 'vitest';
import { type Definition, foldDefinitions } from './fold-definitions.ts';
import { fitsIntoSettings, withDefinition } from './own-definitions.ts';

const hex = (letter: string) => letter.repeat(64);
const [COMMUNITY, CHANNEL, PRIVATE, ANN, BEN, STAFF] = ['0', 'a', 'b', '1', '2', '3'].map(hex) as string[];
const definition = (change: object = {}) =>
  ({
    id: hex('d'),
    author: ANN,
    version: '1',
    term: 'LNB',
    meaning: 'x',
    forms: [],
    scope: 'dialog',
    dialogId: hex('e'),
    ...change,
  }) as unknown as Definition;

function meanings(...written: readonly { readonly by?: string; readonly says: object; readonly deleted?: true }[]) {
  const entries = written.map(({ by = ANN, deleted, says }, ms) => ({
    author: by,
    ms,
    rumorId: hex(String(ms)),
    content: JSON.stringify({ app: 'app.ostrel.definitions.v1', community: COMMUNITY, definition: says, deleted }),
  }));
  const folded = foldDefinitions(entries as never, {
    communityId: COMMUNITY as never,
    isMember: (author) => author !== hex('9'),
    mayWriteForAll: (author) => author === STAFF,
    isOpenChannel: (id) => id === CHANNEL,
  });
  return folded.map((one) => `${one.definition.meaning} ${one.firstMs}`);
}

test.each([
  [
    'the latest version counts, with the date of the first one',
    [{ says: definition() }, { says: definition({ meaning: 'y' }) }],
    ['y 0'],
  ],
  [
    'a member cannot change another member’s definition',
    [{ says: definition() }, { by: BEN, says: definition({ meaning: 'y' }) }],
    ['x 0'],
  ],
  ['a deletion removes the definition', [{ says: definition() }, { says: definition(), deleted: true as const }], []],
  [
    'only staff can define a term for the whole community',
    [
      { says: definition({ scope: 'community' }) },
      { by: STAFF, says: definition({ scope: 'community', author: STAFF }) },
    ],
    ['x 1'],
  ],
  [
    'a definition for a private channel is ignored',
    [{ says: definition({ scope: 'channel', channelId: PRIVATE }) }],
    [],
  ],
  ['a definition by a former member is ignored', [{ by: hex('9'), says: definition({ author: hex('9') }) }], []],
])('foldDefinitions: %s', (_, written, expected) => expect(meanings(...written)).toEqual(expected));

test('withDefinition replaces a definition in place, and fitsIntoSettings detects a full list', () => {
  const long = (id: string) => definition({ id: hex(id), scope: 'personal', meaning: 'é'.repeat(4_000) });
  let definitions = withDefinition(['not JSON'], long('1'), false);
  definitions = withDefinition(definitions, { ...long('1'), meaning: 'short' }, false);
  expect(definitions).toHaveLength(2);
  expect(withDefinition(definitions, long('1'), true)).toEqual(['not JSON']);

  const fits = () => fitsIntoSettings({ definitions, railLayout: [], topicSubscriptions: [] });
  for (const id of '2345') definitions = withDefinition(definitions, long(id), false);
  expect(fits()).toBe(true);
  for (const id of '67') definitions = withDefinition(definitions, long(id), false);
  expect(fits()).toBe(false);
});
