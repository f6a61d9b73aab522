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

/** How the composer handles the result of a command. */
export interface SlashCommandHandlers {
  /** For chats that support only some commands. Also applies to commands that are typed in full. */
  readonly isAllowed?: (command: SlashCommand) => boolean;
  readonly onError: (text: string) => void;
  readonly send: (text: string) => void | Promise<void>;
  /** Opens the picker for mentions; the prefix is inserted before the "@". */
  readonly openMention: (prefix?: string) => void;
  readonly clearDraft?: () => void;
  /** Performs the actions that only the chat view can. */
  readonly onAction?: (action: SlashCommandAction) => void | Promise<void>;
}

/** Resolves when the command has finished. */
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

/** `undefined` if the text isn't a command of this chat. Without `capabilities`, all commands are supported. */
export function findTypedCommand(
  text: string,
  capabilities: ReadonlySet<SlashCapability> | undefined,
): ParsedSlashCommand | undefined {
  const parsed = parseSlashCommand(text);
  return parsed && isSupported(parsed.command, capabilities) ? parsed : undefined;
}

/** The first person that the text mentions by npub or nprofile. */
export function pubkeyFromMention(text: string): string | undefined {
  return toHexPubkey(/(?:npub1|nprofile1)[02-9ac-hj-np-z]+/i.exec(text)?.[0] ?? '');
}
