import { expect, test } from 'vitest';
import { catalogFaults } from '../../scripts/catalog-rules.ts';

const ENGLISH = new Map([
  ['chat.adding', 'Adding…'],
  ['chat.members', '{count, plural, =0 {nobody} one {a member} other {# members}} in <b>{name}</b>'],
  ['chat.welcome', 'Welcome to OSTREL'],
]);
const RUSSIAN = {
  'chat.adding': 'Добавляем…',
  'chat.members':
    'В <b>{name}</b> {count, plural, =0 {никого} one {# участник} few {# участника} many {# участников} other {# участника}}',
  'chat.welcome': 'Добро пожаловать в OSTREL',
};

const faultsOf = (changes: Readonly<Record<string, string>>) =>
  catalogFaults('ru', JSON.stringify({ ...RUSSIAN, ...changes }, null, 2), ENGLISH);

test('a correct catalog has no faults', () => {
  expect(faultsOf({})).toEqual([]);
  const japanese = {
    'chat.adding': '追加中…',
    'chat.members': '<b>{name}</b>に{count, plural, =0 {誰もいません} other {#人}}',
    'chat.welcome': 'OSTRELへようこそ',
  };
  expect(catalogFaults('ja', JSON.stringify(japanese, null, 2), ENGLISH)).toEqual([]);
});

test.each<[string, string, string]>([
  ['a missing text', '', 'translate "'],
  ['a misspelt placeholder', RUSSIAN['chat.members'].replace('{name}', '{nmae}'), 'add {name}'],
  ['a quoted placeholder', RUSSIAN['chat.members'].replace('{name}', "l'{name}"), "write ’ and not '"],
  ['a missing tag', RUSSIAN['chat.members'].replace(/<.?b>/g, ''), 'add <b>'],
  ['an unclosed brace', RUSSIAN['chat.members'].slice(0, -1), 'braces or tags'],
  [
    'a plural form that the language lacks',
    RUSSIAN['chat.members'].replace('many', 'two'),
    '=0, one, few, many, other',
  ],
  [
    'a plural branch "one" without #, which also applies to 21',
    RUSSIAN['chat.members'].replace('one {# ', 'one {'),
    'write the # in the branch "one"',
  ],
])('catalogFaults reports %s', (_, text, fault) => {
  const [first] = faultsOf({ 'chat.members': text });
  expect(first).toMatch(/^chat\.members: /);
  expect(first).toContain(fault);
});

test('catalogFaults reports a missing "…", a missing product name and an unknown message', () => {
  expect(faultsOf({ 'chat.adding': 'Добавляем', 'chat.welcome': 'Привет', 'chat.zero': '0' })).toEqual([
    'chat.zero: the program has no such message, so take it out',
    'chat.adding: add "…" as in "Adding…"',
    'chat.welcome: keep the name OSTREL',
  ]);
});

test('catalogFaults reports duplicate and unsorted entries', () => {
  const line = '  "chat.adding": "Добавляем…"';
  const source = JSON.stringify(RUSSIAN, null, 2).replace(
    /\n}$/,
    `,\n${line},\n${line.replace('adding', 'members')}\n}`,
  );
  expect(catalogFaults('ru', source, ENGLISH)).toContain('chat.adding: it is there twice, so take one out');
  const { 'chat.adding': adding, ...others } = RUSSIAN;
  expect(catalogFaults('ru', JSON.stringify({ ...others, 'chat.adding': adding }, null, 2), ENGLISH)).toEqual([
    'chat.adding: move it up, entries are sorted by id and it stands after chat.welcome',
  ]);
});
