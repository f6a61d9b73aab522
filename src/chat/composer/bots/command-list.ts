// The list of commands that a bot publishes (kind 10304). It is foreign input, so a single error invalidates the whole
// list.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import {
  either,
  flag,
  list,
  object,
  oneOf,
  optional,
  parseJsonObject,
  text,
  valueOf,
  where,
  type Shape,
} from '#src/core/shapes.ts';

export const BOT_COMMANDS_KIND = 10_304;

const MAX_COMMAND_LIST_BYTES = 32_768;
const MAX_BOT_COMMANDS = 64;
const MAX_BOT_COMMAND_ARGS = 8;
const MAX_DESCRIPTION_BYTES = 200;
const MAX_ARG_CHOICES = 32;
const MAX_CHOICE_BYTES = 32;

const BOT_ARG_TYPES = ['string', 'int', 'number', 'bool', 'user', 'choice'] as const;
export type BotArgType = (typeof BOT_ARG_TYPES)[number];

export interface BotCommandArg {
  readonly name: string;
  readonly type: BotArgType;
  readonly description: string;
  readonly required: boolean;
  readonly choices: readonly string[];
}

export interface BotCommand {
  readonly name: string;
  readonly description: string;
  readonly args: readonly BotCommandArg[];
}

/** A command offered by a bot of the chat. Several bots may offer the same one. */
export interface BotCommandEntry {
  readonly bot: string;
  readonly command: BotCommand;
}

export const utf8Length = (value: string): number => utf8ToBytes(value).length;

const upTo = (maxBytes: number): Shape<string> => where(text, (value) => utf8Length(value) <= maxBytes);

const name = where(text, (value) => /^[a-z0-9_-]{1,32}$/.test(value));
const description = optional(upTo(MAX_DESCRIPTION_BYTES));
const argument = { name, description, required: optional(flag) };

const isKnownType = (type: string): boolean => (BOT_ARG_TYPES as readonly string[]).includes(type);
const choices = where(
  list(where(upTo(MAX_CHOICE_BYTES), Boolean)),
  ({ length }) => length > 0 && length <= MAX_ARG_CHOICES,
);
const typedArgument = either(
  object({ ...argument, type: oneOf('choice'), choices }),
  object({
    ...argument,
    type: oneOf('string', 'int', 'number', 'bool', 'user'),
    choices: optional(where(list(text), ({ length }) => length === 0)),
  }),
);
/** An argument of a type that newer versions may define. */
const otherArgument = object({ ...argument, type: where(text, (type) => type !== '' && !isKnownType(type)) });

const hasOwnNames = (items: readonly { readonly name: string }[]): boolean =>
  new Set(items.map((item) => item.name)).size === items.length;
const endsOptional = (args: readonly { readonly required?: boolean | undefined }[]): boolean =>
  args.every(({ required }, index) => !required || index === 0 || args[index - 1]?.required === true);

const command = object({
  name,
  description,
  args: optional(
    where(
      list(either(typedArgument, otherArgument)),
      (args) => args.length <= MAX_BOT_COMMAND_ARGS && hasOwnNames(args) && endsOptional(args),
    ),
  ),
});
const commandList = object({
  v: oneOf(1),
  commands: optional(where(list(command), (all) => all.length <= MAX_BOT_COMMANDS && hasOwnNames(all))),
});

/** Leaves out commands with arguments of unknown types. */
export function parseBotCommandList(content: string): readonly BotCommand[] | undefined {
  if (utf8Length(content) > MAX_COMMAND_LIST_BYTES) return undefined;
  const found = valueOf(commandList, parseJsonObject(content));
  return (
    found?.commands?.flatMap(({ args = [], ...rest }) => {
      const known = args.flatMap((arg) => valueOf(typedArgument, arg) ?? []);
      if (known.length < args.length) return [];
      return { description: '', ...rest, args: known.map(withDefaults) };
    }) ??
    (found && [])
  );
}

const withDefaults = (arg: Partial<BotCommandArg> & Pick<BotCommandArg, 'name' | 'type'>): BotCommandArg => ({
  name: arg.name,
  type: arg.type,
  description: arg.description ?? '',
  required: arg.required ?? false,
  choices: arg.choices ?? [],
});
