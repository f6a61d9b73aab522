// Messages that run a command of a bot.

export interface CommandRun {
  /** In lower case, without the slash. */
  readonly name: string;
  /** Whom it is for, where the message says so. */
  readonly bot?: string;
}

/** A slash alone proves nothing: the message names a bot, is no more than the command, or the command is known here. */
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
