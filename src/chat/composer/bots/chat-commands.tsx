import { useContext, useImperativeHandle, useState, type RefObject } from 'react';
import { createPortal } from 'react-dom';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useCommandClickListener } from '../../timeline/message/command-clicks.ts';
import { SlashCommandAutocomplete } from '../../timeline/panels/slash/slash-command-autocomplete.tsx';
import type { ChatWriting } from '../types.ts';
import type { Writer } from '../use-writer.ts';
import { BotCommandForm } from './bot-command-form.tsx';
import { addBotRecent, readBotRecents } from './bot-recents.ts';
import { botCommandUsage, parseBotInvocation, validateBotInvocation } from './command-line.ts';
import type { BotCommandEntry } from './command-list.ts';
import { useBotFlags } from './use-bot-flags.ts';

export interface ChatCommandsProps extends Pick<
  ChatWriting,
  'bots' | 'canModerate' | 'mentionPubkeys' | 'recentAuthors'
> {
  readonly writer: Writer;
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  /** The element in which a command's form is shown. */
  readonly place: HTMLElement | null;
}

const NOBODY: readonly string[] = [];

/** The commands of a chat: built-in ones, and those of its bots. */
export function ChatCommands({ writer, textareaRef, place, bots, ...chat }: ChatCommandsProps) {
  const { rich } = writer;
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const room = useBotFlags(bots?.pubkeys, bots?.relays);
  const [recents, setRecents] = useState(() => readBotRecents(pubkey));
  const [preferredBot, setPreferredBot] = useState<string>();
  const [filling, setFilling] = useState<BotCommandEntry>();

  const run = (entry: BotCommandEntry, line: string) => {
    setRecents(addBotRecent(pubkey, recents, entry));
    setPreferredBot(undefined);
    writer.sendLine(line, bots?.isDirect ? [] : [['bot', entry.bot]]);
  };
  const choose = (entry: BotCommandEntry) => {
    writer.replaceAll('');
    if (entry.command.args.length === 0) return run(entry, `/${entry.command.name}`);
    setPreferredBot(entry.bot);
    setFilling(entry);
  };
  const close = () => {
    setFilling(undefined);
    setPreferredBot(undefined);
  };
  useCommandClickListener(close);

  useImperativeHandle(writer.botsRef, () => (line: string) => {
    const found = parseBotInvocation(line, room.entries, preferredBot);
    if (!found) return room.isLoading ? undefined : false;
    const { ambiguous, args, command } = found;
    const problem = validateBotInvocation(command, args);
    if (problem) {
      const description = `${problem}\n${botCommandUsage(command)}`;
      toast({ variant: 'destructive', title: `/${command.name}`, description });
      return true;
    }
    // Several bots have this command, so the line is sent as an ordinary message that each of them can read.
    if (ambiguous) return false;
    run(found, line);
    return true;
  });

  return (
    <>
      <SlashCommandAutocomplete
        textareaRef={textareaRef}
        content={rich.display}
        canModerate={chat.canModerate ?? false}
        capabilities={writer.capabilities}
        onInsertCommand={({ end, replacement, start }) => rich.handle.replaceRange(start, end, replacement)}
        onRunCommand={writer.runCommand}
        bots={{ ...room, recents, onChoose: choose }}
      />
      {filling &&
        place &&
        createPortal(
          <BotCommandForm
            entry={filling}
            people={{
              members: chat.mentionPubkeys ?? NOBODY,
              names: room.names,
              recentAuthors: chat.recentAuthors?.() ?? NOBODY,
            }}
            onSubmit={(line) => {
              setFilling(undefined);
              run(filling, line);
            }}
            onCancel={() => {
              close();
              requestAnimationFrame(() => textareaRef.current?.focus({ preventScroll: true }));
            }}
          />,
          place,
        )}
    </>
  );
}
