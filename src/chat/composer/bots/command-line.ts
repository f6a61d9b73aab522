// The text format of bot commands: a slash, the command's name, and its arguments in order.
import { safeNpubEncode, toHexPubkey } from '#src/core/nostr/nip19.ts';
import {
  utf8Length,
  type BotArgType,
  type BotCommand,
  type BotCommandArg,
  type BotCommandEntry,
} from './command-list.ts';

export const MAX_ARG_VALUE_BYTES = 1_024;

export interface BotInvocation extends BotCommandEntry {
  readonly args: readonly string[];
  /** Several bots offer the command, and none was selected. */
  readonly ambiguous: boolean;
}

type Token = 'end' | 'malformed' | { readonly value: string; readonly next: number };

const SPACE = /[ \t\n\r\f]*/y;
const QUOTED = /"((?:\\["\\]|\\(?!["\\])|[^"\\])*)"/y;
const BARE = /[^ \t\n\r\f]+/y;

/** Tokens are separated by white space; text in double quotes is one token. */
function nextCommandToken(text: string, position: number): Token {
  const start = position + (matchAt(SPACE, text, position)?.[0].length ?? 0);
  if (start >= text.length) return 'end';
  if (text[start] !== '"') {
    const value = matchAt(BARE, text, start)?.[0] ?? '';
    return { value, next: start + value.length };
  }
  const quoted = matchAt(QUOTED, text, start);
  if (!quoted) return 'malformed';
  return { value: (quoted[1] ?? '').replace(/\\(["\\])/g, '$1'), next: start + quoted[0].length };
}

function matchAt(pattern: RegExp, text: string, position: number): RegExpExecArray | null {
  pattern.lastIndex = position;
  return pattern.exec(text);
}

/** `undefined` if the text doesn't run a command of these bots. */
export function parseBotInvocation(
  text: string,
  entries: readonly BotCommandEntry[],
  preferredBot?: string,
): BotInvocation | undefined {
  const [, line] = /^\/(?!")(.*)$/s.exec(text.trim()) ?? [];
  const head = line === undefined ? 'end' : nextCommandToken(line, 0);
  if (line === undefined || typeof head === 'string') return undefined;
  const matching = entries.filter(({ command }) => command.name === head.value.toLowerCase());
  const preferred = matching.find(({ bot }) => bot === preferredBot);
  const entry = preferred ?? matching[0];
  const args = entry && readArgs(line, head.next, entry.command.args);
  return args && { ...entry, args, ambiguous: !preferred && matching.length > 1 };
}

function readArgs(line: string, start: number, declared: readonly BotCommandArg[]): string[] | undefined {
  const args: string[] = [];
  let position = start;
  for (const { type } of declared) {
    const token = nextCommandToken(line, position);
    if (token === 'end') break;
    if (token === 'malformed') return undefined;
    const rest = line.slice(position).replace(/^[ \t\n\r\f]+/, '');
    // A text argument at the end needs no quotes.
    const isRest = args.length === declared.length - 1 && type === 'string' && !rest.startsWith('"');
    const value = isRest ? rest : token.value;
    if (utf8Length(value) > MAX_ARG_VALUE_BYTES) return undefined;
    args.push(value);
    position = token.next;
  }
  return args;
}

const CHECKS: Readonly<
  Record<Exclude<BotArgType, 'choice'>, readonly [isRight: (value: string) => boolean, fault: string]>
> = {
  string: [() => true, ''],
  int: [(value) => /^[+-]?\d+$/.test(value) && isInt64(value), 'not an integer'],
  number: [
    (value) => /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i.test(value) && Number.isFinite(Number(value)),
    'not a number',
  ],
  bool: [(value) => /^(?:true|false|yes|no|1|0)$/i.test(value), 'not a boolean'],
  user: [(value) => normalizeNpub(value) !== undefined, 'not an npub'],
};

/** The problem with a value, in English as bots report it. */
export function validateBotArg({ choices, type }: BotCommandArg, value: string): string | undefined {
  if (type === 'choice') return choices.includes(value) ? undefined : `not one of ${choices.join(', ')}`;
  const [isRight, fault] = CHECKS[type];
  return isRight(value) ? undefined : fault;
}

export function validateBotInvocation(command: BotCommand, args: readonly string[]): string | undefined {
  for (const [index, arg] of command.args.entries()) {
    const value = args[index];
    const fault = value === undefined ? arg.required && 'required' : validateBotArg(arg, value);
    if (fault) return `${arg.name}: ${fault}`;
  }
  return undefined;
}

function isInt64(value: string): boolean {
  const number = BigInt(value);
  return BigInt.asIntN(64, number) === number;
}

function normalizeNpub(value: string): string | undefined {
  const npub = value.replace(/^nostr:/, '');
  const pubkey = npub.startsWith('npub1') ? toHexPubkey(npub) : undefined;
  return pubkey && safeNpubEncode(pubkey);
}

/** Formats the command so that parsing it returns the same values. */
export function formatBotInvocation(name: string, values: readonly string[]): string {
  const written = values.map((value) =>
    value === '' || /[\s"]/.test(value) ? `"${value.replace(/["\\]/g, String.raw`\$&`)}"` : value,
  );
  return [`/${name}`, ...written].join(' ');
}

const TYPE_LABELS: Partial<Record<BotArgType, string>> = { string: 'text', bool: 'true|false', user: 'npub' };

/** For example "/roll <count:int> [sides:int]". */
export function botCommandUsage({ args, name }: BotCommand): string {
  const shown = args.map(({ name: argName, required, type }) => {
    const label = `${argName}:${TYPE_LABELS[type] ?? type}`;
    return required ? `<${label}>` : `[${label}]`;
  });
  return [`/${name}`, ...shown].join(' ');
}
