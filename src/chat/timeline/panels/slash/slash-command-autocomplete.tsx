import type { RefObject } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CompletionList } from '#src/chat/composer/complete/completion-list.tsx';
import { useTypedQuery, type TypedQuery } from '#src/chat/composer/complete/use-typed-query.ts';
import type { Edit } from '#src/chat/composer/text/model/types.ts';
import { filterSlashCommands, type SlashCapability, type SlashCommand } from './slash-commands.ts';

const LABEL = { id: 'slashCommandAutocomplete.label', defaultMessage: 'Commands' };
const WIDTH_PX = 320;

export interface SlashCommandAutocompleteProps {
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  /** What the text area shows. */
  readonly content: string;
  readonly canModerate: boolean;
  readonly capabilities?: ReadonlySet<SlashCapability>;
  readonly commandFilter?: (command: SlashCommand) => boolean;
  /** The command still needs its argument. */
  readonly onInsertCommand: (edit: Edit) => void;
  readonly onRunCommand: (command: SlashCommand) => void;
}

/** Offers commands while a text is nothing but a slash and a part of a name. */
export function SlashCommandAutocomplete({
  textareaRef,
  content,
  canModerate,
  capabilities,
  commandFilter = () => true,
  onInsertCommand,
  onRunCommand,
}: SlashCommandAutocompleteProps) {
  const { formatMessage } = useAppIntl();
  const state = useTypedQuery({ textareaRef, content, find: findTypedCommand, dropdownWidth: WIDTH_PX });
  const { open, close } = state;
  const commands = open ? filterSlashCommands(open.query, canModerate, capabilities).filter(commandFilter) : [];

  const choose = (command: SlashCommand) => {
    close();
    if (command.runsOnSelect) onRunCommand(command);
    else onInsertCommand({ start: 0, end: content.length, replacement: `/${command.name} ` });
  };
  return (
    <CompletionList
      textareaRef={textareaRef}
      state={state}
      label={formatMessage(LABEL)}
      marker="data-command-item"
      className="max-h-65 w-80!"
      completions={commands.map((command) => {
        const { name, usage, description } = command;
        return {
          key: name,
          row: (
            <>
              <span className="flex-none font-semibold">{usage ?? `/${name}`}</span>
              <span className="truncate text-sm text-muted-foreground">
                {typeof description === 'string' ? description : formatMessage(description)}
              </span>
            </>
          ),
          choose: () => choose(command),
        };
      })}
    />
  );
}

function findTypedCommand(text: string): TypedQuery | undefined {
  return /^\/[\w-]*$/.test(text) ? { start: 0, query: text.slice(1) } : undefined;
}
