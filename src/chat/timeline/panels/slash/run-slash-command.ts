import { toHexPubkey } from '#src/core/nostr/nip19.ts';
import {
  isSupported,
  parseSlashCommand,
  type ParsedSlashCommand,
  type SlashCapability,
  type SlashCommand,
  type SlashCommandAction,
  type SlashCommandContext,
} from './slash-commands.ts';

/** What the composer can do with the result of a command. */
export interface SlashCommandHandlers {
  /** Where a chat offers only some commands, also to those who type them. */
  readonly isAllowed?: (command: SlashCommand) => boolean;
  readonly onError: (text: string) => void;
  readonly send: (text: string) => void | Promise<void>;
  /** Lets the person choose somebody; the prefix stands before the "@". */
  readonly openMention: (prefix?: string) => void;
  readonly clearDraft?: () => void;
  /** Everything that the chat view has to do. */
  readonly onAction?: (action: SlashCommandAction) => void | Promise<void>;
}

/** Settles when the command has done what it does. */
export async function runSlashCommand(
  command: SlashCommand,
  arg: string,
  context: SlashCommandContext,
  handlers: SlashCommandHandlers,
): Promise<void> {
  const refuse = () => handlers.onError(`/${command.name} isn't available here.`);
  if (handlers.isAllowed?.(command) === false) return refuse();
  const result = command.run(arg, context);
  if (result.type === 'error') return handlers.onError(result.message);
  if (result.type === 'noop') return handlers.clearDraft?.();
  if (result.type === 'send') return handlers.send(result.text);
  const { action } = result;
  if (action.kind === 'openMention') return handlers.openMention(action.prefix);
  if (action.kind === 'clearDraft') return handlers.clearDraft?.();
  return handlers.onAction ? handlers.onAction(action) : refuse();
}

/** Nothing for a text that is no command of this chat. Without capabilities every command is one. */
export function findTypedCommand(
  text: string,
  capabilities: ReadonlySet<SlashCapability> | undefined,
): ParsedSlashCommand | undefined {
  const parsed = parseSlashCommand(text);
  return parsed && isSupported(parsed.command, capabilities) ? parsed : undefined;
}

/** The first person that a text names by a reference. */
export function pubkeyFromMention(text: string): string | undefined {
  return toHexPubkey(/(?:npub1|nprofile1)[02-9ac-hj-np-z]+/i.exec(text)?.[0] ?? '');
}
