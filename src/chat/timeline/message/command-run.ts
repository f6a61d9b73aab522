// Recognises messages that run a bot's command.

export interface CommandRun {
  /** In lower case, without the slash. */
  readonly name: string;
  /** The bot that the message addresses, if any. */
  readonly bot?: string;
}

/**
 * A leading slash isn't enough: the message must name a bot, consist only of the command, or use a command that is
 * known here.
 */
export function parseCommandRun(
  content: string,
  tags: readonly (readonly string[])[],
  knownCommands?: ReadonlySet<string>,
): CommandRun | undefined {
  const text = content.trim();
  const written = /^\/([\w-]{1,32})(?!\S)/.exec(text)?.[1];
  if (written === undefined) return undefined;
  const name = written.toLowerCase();
  const bot = tags.find(([tag, value]) => tag === 'bot' && value)?.[1];
  if (bot) return { name, bot };
  return text.length === written.length + 1 || knownCommands?.has(name) ? { name } : undefined;
}
