// The state of the form for a bot command's arguments.
import {
  formatBotInvocation,
  MAX_ARG_VALUE_BYTES,
  parseBotInvocation,
  validateBotArg,
  validateBotInvocation,
} from './command-line.ts';
import { utf8Length, type BotArgType, type BotCommandEntry } from './command-list.ts';

export interface ArgField {
  readonly text: string;
  /** The selected member; the field then shows the name. */
  readonly npub?: string | undefined;
  readonly isWrong?: boolean;
}

/** Removes characters that the field doesn't accept. */
export function cleanTyped(type: BotArgType, typed: string): string {
  if (type !== 'int' && type !== 'number') return typed;
  const sign = /^[^\d.]*-/.test(typed) ? '-' : '';
  const digits = typed.replace(type === 'int' ? /\D/g : /[^\d.]/g, '');
  const [whole = '', ...rest] = digits.split('.');
  return sign + whole + (rest.length > 0 ? `.${rest.join('')}` : '');
}

export type PlannedLine = { readonly line: string } | { readonly wrongAt: number };

/** Arguments are positional, so only trailing ones may be left out. */
export function planCommandLine(entry: BotCommandEntry, fields: readonly ArgField[]): PlannedLine {
  const { args, name } = entry.command;
  const values = args.map((_, index) => (fields[index]?.npub ?? fields[index]?.text ?? '').trim());
  const last = values.findLastIndex(Boolean);
  const wrongAt = args.findIndex((arg, index) => {
    const value = values[index] ?? '';
    if (!value) return arg.required || index < last;
    return validateBotArg(arg, value) !== undefined || utf8Length(value) > MAX_ARG_VALUE_BYTES;
  });
  if (wrongAt >= 0) return { wrongAt };
  const line = formatBotInvocation(name, values.slice(0, last + 1));
  const read = parseBotInvocation(line, [entry], entry.bot);
  const isRight = read && validateBotInvocation(entry.command, read.args) === undefined;
  return isRight ? { line } : { wrongAt: Math.max(last, 0) };
}
