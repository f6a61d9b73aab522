// The slash commands. Each chat offers those that it supports.
import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { ME_ACTION_PREFIX } from '../../message/me-action.ts';

const DESCRIPTIONS = messageDescriptorMap({
  me: { id: 'slashCommands.me.description', defaultMessage: 'Send a third-person action message' },
  poll: { id: 'slashCommands.poll.description', defaultMessage: 'Create a poll' },
  mention: { id: 'slashCommands.mention.description', defaultMessage: 'Mention a user (opens the @ picker)' },
  thread: { id: 'slashCommands.thread.description', defaultMessage: 'Start a thread on the latest message' },
  slap: {
    id: 'slashCommands.slap.description',
    defaultMessage: 'Slap someone around a bit with a large trout',
  },
  kick: { id: 'slashCommands.kick.description', defaultMessage: 'Remove a user from the channel' },
  ban: { id: 'slashCommands.ban.description', defaultMessage: 'Remove a user (with a reason)' },
});
const REFUSALS = messageDescriptorMap({
  usage: { id: 'slashCommands.usage', defaultMessage: 'Usage: {usage}' },
  noPermission: {
    id: 'slashCommands.noPermission',
    defaultMessage: "You don't have permission to moderate this channel.",
  },
  specifyUser: { id: 'slashCommands.specifyUser', defaultMessage: 'Say who, for example with @ and the name.' },
  userNotFound: {
    id: 'slashCommands.userNotFound',
    defaultMessage: "Couldn't find that user. Mention them with @ or paste their profile ID.",
  },
});

/** Features that not every chat has. */
export type SlashCapability = 'poll' | 'thread' | 'moderation';

/** Actions that only the chat view can perform. */
export type SlashCommandAction =
  | { readonly kind: 'openPoll' | 'openThread' | 'clearDraft' }
  | { readonly kind: 'openMention'; readonly prefix?: string }
  | { readonly kind: 'kick'; readonly pubkey: string }
  | { readonly kind: 'ban'; readonly pubkey: string; readonly reason: string };

export type SlashCommandResult =
  | { readonly type: 'send'; readonly text: string }
  | { readonly type: 'error'; readonly message: string }
  | { readonly type: 'noop' }
  | { readonly type: 'action'; readonly action: SlashCommandAction };

export interface SlashCommandContext {
  readonly canModerate: boolean;
  /** Resolves an argument to a person's public key. */
  readonly resolvePubkey: (text: string) => string | undefined;
}

export interface SlashCommand {
  readonly name: string;
  readonly aliases?: readonly string[];
  /** A string is an emoticon, which needs no translation. */
  readonly description: MessageDescriptor | string;
  /** Shown instead of the name if the command needs an argument. */
  readonly usage?: string;
  readonly kind: 'text' | 'action' | 'moderation';
  readonly requires?: readonly SlashCapability[];
  /** The command works without an argument, so selecting it runs it immediately. */
  readonly runsOnSelect?: boolean;
  readonly run: (arg: string, context: SlashCommandContext) => SlashCommandResult;
}

const ME_USAGE = '/me <action>';

/** In the order in which they are offered. */
const SLASH_COMMANDS: readonly SlashCommand[] = [
  {
    name: 'me',
    description: DESCRIPTIONS.me,
    usage: ME_USAGE,
    kind: 'text',
    run: (arg) =>
      arg.trim() ? sendAction(arg.trim()) : { type: 'error', message: translate(REFUSALS.usage, { usage: ME_USAGE }) },
  },
  emoticon('shrug', '¯\\_(ツ)_/¯'),
  emoticon('tableflip', '(╯°□°)╯︵ ┻━┻'),
  emoticon('unflip', '┬─┬ ノ( ゜-゜ノ)'),
  {
    name: 'poll',
    description: DESCRIPTIONS.poll,
    kind: 'action',
    requires: ['poll'],
    runsOnSelect: true,
    run: () => ({ type: 'action', action: { kind: 'openPoll' } }),
  },
  {
    name: 'mention',
    description: DESCRIPTIONS.mention,
    kind: 'action',
    runsOnSelect: true,
    run: () => ({ type: 'action', action: { kind: 'openMention' } }),
  },
  {
    name: 'thread',
    description: DESCRIPTIONS.thread,
    kind: 'action',
    requires: ['thread'],
    runsOnSelect: true,
    run: () => ({ type: 'action', action: { kind: 'openThread' } }),
  },
  {
    name: 'slap',
    description: DESCRIPTIONS.slap,
    usage: '/slap <name>',
    kind: 'text',
    runsOnSelect: true,
    run: (arg) => {
      const [whom, ...how] = words(arg);
      if (!whom) return { type: 'action', action: { kind: 'openMention', prefix: '/slap ' } };
      return sendAction(`slaps ${whom} ${how.join(' ') || 'around a bit with a large trout'}`);
    },
  },
  {
    name: 'kick',
    aliases: ['remove'],
    description: DESCRIPTIONS.kick,
    usage: '/kick @user',
    kind: 'moderation',
    requires: ['moderation'],
    run: (arg, context) => moderate(arg, context, (pubkey) => ({ kind: 'kick', pubkey })),
  },
  {
    name: 'ban',
    description: DESCRIPTIONS.ban,
    usage: '/ban @user [reason]',
    kind: 'moderation',
    requires: ['moderation'],
    run: (arg, context) =>
      moderate(arg, context, (pubkey) => ({ kind: 'ban', pubkey, reason: arg.trim().replace(/^\S+\s*/, '') })),
  },
];

export interface ParsedSlashCommand {
  readonly command: SlashCommand;
  /** The argument as it was typed. */
  readonly arg: string;
}

/** `undefined` if the text doesn't begin with a built-in command; it may still be a bot's. */
export function parseSlashCommand(text: string): ParsedSlashCommand | undefined {
  const [, word = '', arg = ''] = /^\/(\w+)(?:\s+([^]*))?$/.exec(text) ?? [];
  const name = word.toLowerCase();
  const command = SLASH_COMMANDS.find((each) => namesOf(each).includes(name));
  return command && { command, arg };
}

/**
 * The commands whose names begin with the typed prefix. Without `capabilities`, the chat is assumed to support
 * everything.
 */
export function filterSlashCommands(
  prefix: string,
  canModerate: boolean,
  capabilities?: ReadonlySet<SlashCapability>,
): SlashCommand[] {
  const typed = prefix.toLowerCase();
  return SLASH_COMMANDS.filter(
    (command) =>
      (canModerate || command.kind !== 'moderation') &&
      isSupported(command, capabilities) &&
      namesOf(command).some((name) => name.startsWith(typed)),
  );
}

export const isSupported = ({ requires = [] }: SlashCommand, capabilities?: ReadonlySet<SlashCapability>): boolean =>
  !capabilities || requires.every((capability) => capabilities.has(capability));

const namesOf = ({ name, aliases = [] }: SlashCommand): readonly string[] => [name, ...aliases];

const words = (text: string): string[] => text.split(/\s+/).filter(Boolean);

const sendAction = (text: string): SlashCommandResult => ({ type: 'send', text: ME_ACTION_PREFIX + text });

function emoticon(name: string, face: string): SlashCommand {
  return {
    name,
    description: face,
    kind: 'text',
    runsOnSelect: true,
    run: (arg) => ({ type: 'send', text: `${arg.trim()} ${face}`.trim() }),
  };
}

function moderate(
  arg: string,
  { canModerate, resolvePubkey }: SlashCommandContext,
  actionOn: (pubkey: string) => SlashCommandAction,
): SlashCommandResult {
  const refuse = (reason: MessageDescriptor): SlashCommandResult => ({ type: 'error', message: translate(reason) });
  if (!canModerate) return refuse(REFUSALS.noPermission);
  if (!arg.trim()) return refuse(REFUSALS.specifyUser);
  const pubkey = resolvePubkey(arg.trim());
  return pubkey ? { type: 'action', action: actionOn(pubkey) } : refuse(REFUSALS.userNotFound);
}
