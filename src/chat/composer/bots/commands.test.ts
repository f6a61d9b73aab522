import { npubEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { botCommandUsage, formatBotInvocation, parseBotInvocation, validateBotInvocation } from './command-line.ts';
import { parseBotCommandList, type BotCommandEntry } from './command-list.ts';
import { cleanTyped, planCommandLine } from './form-fields.ts';

const arg = (name: string, type: string, more = {}) => ({ name, type, ...more });
const ROLL = { name: 'roll', args: [arg('count', 'int', { required: true }), arg('sides', 'int')] };
const read = (commands: unknown, v: unknown = 1) =>
  parseBotCommandList(JSON.stringify({ v, commands }))?.map(({ name }) => name);

test.each<[string, unknown, string[] | undefined]>([
  ['commands with and without arguments', [ROLL, { name: 'help' }], ['roll', 'help']],
  ['no commands', undefined, []],
  ['an argument of an unknown type', [ROLL, { name: 'remind', args: [arg('day', 'date', { choices: 7 })] }], ['roll']],
  ['a duplicate command', [ROLL, ROLL], undefined],
  [
    'a required argument after an optional one',
    [{ name: 'a', args: [arg('b', 'int'), arg('c', 'int', { required: true })] }],
    undefined,
  ],
  ['choices on an argument of another type', [{ name: 'a', args: [arg('b', 'int', { choices: ['1'] })] }], undefined],
  ['a choice argument without choices', [{ name: 'a', args: [arg('b', 'choice')] }], undefined],
  ['a command name in upper case', [{ name: 'Roll' }], undefined],
  ['a description that is too long', [{ name: 'a', description: 'é'.repeat(101) }], undefined],
])('parseBotCommandList reads or rejects a list with %s', (_, commands, names) =>
  expect(read(commands)).toEqual(names),
);

test('parseBotCommandList rejects another version and content over 32 KiB', () => {
  expect(read([ROLL], 2)).toBeUndefined();
  const content = JSON.stringify({ v: 1, commands: [ROLL] });
  expect(parseBotCommandList(content.padEnd(32_768))).toHaveLength(1);
  expect(parseBotCommandList(content.padEnd(32_769))).toBeUndefined();
});

const entriesOf = (bot: string, ...commands: unknown[]): BotCommandEntry[] =>
  (parseBotCommandList(JSON.stringify({ v: 1, commands })) ?? []).map((command) => ({ bot, command }));
const PARTS = { name: 'say', args: [arg('how', 'string'), arg('what', 'string')] };
const ENTRIES = entriesOf('kettle', { name: 'echo', args: [arg('text', 'string')] }, ROLL, PARTS);

test.each<[string, string[] | undefined]>([
  ['/Echo hello  "big" world ', ['hello  "big" world']],
  ['/echo "hi" there', ['hi']],
  ['/echo', []],
  ['/say "a \\"b\\" \\n c" and\nso on', ['a "b" \\n c', 'and\nso on']],
  ['/roll 3 6 9', ['3', '6']],
  ['/echo "never closed', undefined],
  [String.raw`/echo "never closed\"`, undefined],
  [`/echo ${'x'.repeat(1_025)}`, undefined],
  ['/"echo" hi', undefined],
  ['/sing', undefined],
  ['echo', undefined],
])('parseBotInvocation(%j)', (line, args) => expect(parseBotInvocation(line, ENTRIES)?.args).toEqual(args));

test('a command of two bots is ambiguous unless one of the bots is selected', () => {
  const both = [...ENTRIES, ...entriesOf('mast', ROLL)];
  expect(parseBotInvocation('/roll 1', both)).toMatchObject({ bot: 'kettle', ambiguous: true });
  expect(parseBotInvocation('/roll 1', both, 'mast')).toMatchObject({ bot: 'mast', ambiguous: false });
});

const npub = npubEncode('b0'.repeat(32));
test.each<[string, string, string | undefined]>([
  ['int', '-42', undefined],
  ['int', '1e3', 'x: not an integer'],
  ['int', String(2n ** 63n - 1n), undefined],
  ['int', String(2n ** 63n), 'x: not an integer'],
  ['number', '.5e-3', undefined],
  ['number', '1e999', 'x: not a number'],
  ['number', '0x10', 'x: not a number'],
  ['bool', 'YES', undefined],
  ['bool', 'maybe', 'x: not a boolean'],
  ['user', `nostr:${npub}`, undefined],
  ['user', 'b0'.repeat(32), 'x: not an npub'],
  ['choice', 'Red', 'x: not one of red, blue'],
])('validateBotInvocation checks an argument of type %s: %s', (type, value, problem) => {
  const choices = type === 'choice' ? { choices: ['red', 'blue'] } : {};
  const [entry] = entriesOf('kettle', { name: 'a', args: [arg('x', type, choices)] });
  expect(validateBotInvocation(entry!.command, [value])).toBe(problem);
});

test('formatBotInvocation quotes the arguments so that parseBotInvocation reads them back', () => {
  const values = ['', String.raw`a "b" \ c`];
  const line = formatBotInvocation('say', values);
  expect(line).toBe(String.raw`/say "" "a \"b\" \\ c"`);
  expect(parseBotInvocation(line, ENTRIES)?.args).toEqual(values);
  const { command } = ENTRIES[1]!;
  expect(botCommandUsage(command)).toBe('/roll <count:int> [sides:int]');
  expect(validateBotInvocation(command, [])).toBe('count: required');
});

test.each<[string[], object]>([
  [['a'], { line: '/say a' }],
  [['', 'b'], { wrongAt: 0 }],
  [['a', 'two\nlines'], { line: '/say a "two\nlines"' }],
  [[], { line: '/say' }],
])('planCommandLine with the fields %j returns one line, or the index of a missing field', (texts, planned) => {
  const fields = texts.map((text) => ({ text }));
  expect(planCommandLine(ENTRIES[2]!, fields)).toEqual(planned);
});

test('cleanTyped removes all characters that a number cannot have', () => {
  expect(cleanTyped('number', '-1-2.3.4')).toBe('-12.34');
  expect(cleanTyped('int', '-1-2.3.4')).toBe('-1234');
});
