import type { ReactNode, RefObject } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { botRecentOf } from '#src/chat/composer/bots/bot-recents.ts';
import type { BotCommandEntry } from '#src/chat/composer/bots/command-list.ts';
import type { RoomBots } from '#src/chat/composer/bots/use-bot-flags.ts';
import { CompletionList, type Completion } from '#src/chat/composer/complete/completion-list.tsx';
import { useTypedQuery, type TypedQuery } from '#src/chat/composer/complete/use-typed-query.ts';
import type { Edit } from '#src/chat/composer/text/model/types.ts';
import { PersonAvatar } from '../../message/person-avatar.tsx';
import { filterSlashCommands, type SlashCapability, type SlashCommand } from './slash-commands.ts';

const MESSAGES = messageDescriptorMap({
  label: { id: 'slashCommandAutocomplete.label', defaultMessage: 'Commands' },
  recent: { id: 'slashCommandAutocomplete.recentlyUsed', defaultMessage: 'Recently used' },
  builtIn: { id: 'slashCommandAutocomplete.builtIn', defaultMessage: 'Built-in' },
  loading: {
    id: 'slashCommandAutocomplete.loadingBots',
    defaultMessage: 'Loading {count, plural, one {# bot} other {# bots}}…',
  },
});
const SHOWN_ARGS = 2;
const WIDTH_PX = 320;
/** The description wraps below the name if there is no room beside it. */
const COMMAND = 'flex min-w-0 flex-wrap items-baseline gap-x-2 wrap-anywhere';

/** Commands of the chat's bots. */
export interface OfferedBots extends Pick<RoomBots, 'bots' | 'entries' | 'isLoading'> {
  /** Recently used bot commands, newest first. */
  readonly recents: readonly string[];
  readonly onChoose: (entry: BotCommandEntry) => void;
}

export interface SlashCommandAutocompleteProps {
  readonly bots?: OfferedBots;
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  /** The text in the text area. */
  readonly content: string;
  readonly canModerate: boolean;
  readonly capabilities?: ReadonlySet<SlashCapability>;
  /** Called for a command that still needs its argument. */
  readonly onInsertCommand: (edit: Edit) => void;
  readonly onRunCommand: (command: SlashCommand) => void;
}

/** Offers commands while the text consists only of a slash and part of a name. */
export function SlashCommandAutocomplete({
  bots,
  textareaRef,
  content,
  canModerate,
  capabilities,
  onInsertCommand,
  onRunCommand,
}: SlashCommandAutocompleteProps) {
  const { formatMessage } = useAppIntl();
  const state = useTypedQuery({ textareaRef, content, find: findTypedCommand, dropdownWidth: WIDTH_PX });
  const { open, close } = state;
  const commands = open ? filterSlashCommands(open.query, canModerate, capabilities) : [];

  const choose = (command: SlashCommand) => {
    close();
    if (command.runsOnSelect) onRunCommand(command);
    else onInsertCommand({ start: 0, end: content.length, replacement: `/${command.name} ` });
  };
  const offered = open && bots ? matchingEntries(bots.entries, open.query) : [];
  const entryRow = (entry: BotCommandEntry, section: string, heading: ReactNode, avatar?: ReactNode): Completion => ({
    key: `${section} ${botRecentOf(entry)}`,
    heading,
    row: (
      <>
        {avatar}
        <BotCommandRow {...entry} />
      </>
    ),
    choose: () => {
      close();
      bots?.onChoose(entry);
    },
  });
  const recents = (bots?.recents ?? [])
    .flatMap((recent) => offered.find((entry) => botRecentOf(entry) === recent) ?? [])
    .map((entry, index) =>
      entryRow(
        entry,
        'recent',
        index === 0 && formatMessage(MESSAGES.recent),
        <PersonAvatar pubkey={entry.bot} className="size-4 flex-none" withName />,
      ),
    );
  const byBot = [...new Set(offered.map(({ bot }) => bot))].flatMap((bot) =>
    offered
      .filter((entry) => entry.bot === bot)
      .map((entry, index) => entryRow(entry, 'bot', index === 0 && <BotIdentityChip pubkey={bot} />)),
  );
  const isWaiting = bots?.isLoading && bots.bots.length > 0 && bots.entries.length === 0;
  const builtIn = commands.map((command, index): Completion => {
    const { name, usage, description } = command;
    return {
      key: name,
      heading: index === 0 && offered.length > 0 && formatMessage(MESSAGES.builtIn),
      row: (
        <span className={COMMAND}>
          <span className="font-semibold">{usage ?? `/${name}`}</span>
          <span className="text-sm text-muted-foreground">
            {typeof description === 'string' ? description : formatMessage(description)}
          </span>
        </span>
      ),
      choose: () => choose(command),
    };
  });
  return (
    <CompletionList
      textareaRef={textareaRef}
      state={state}
      label={formatMessage(MESSAGES.label)}
      marker="data-command-item"
      className="max-h-65 w-80!"
      completions={[...recents, ...builtIn, ...byBot]}
      note={
        isWaiting && (
          <div className="flex items-center gap-2 px-2 py-1.5 text-sm text-muted-foreground">
            <Spinner className="size-4" />
            {formatMessage(MESSAGES.loading, { count: bots.bots.length })}
          </div>
        )
      }
    />
  );
}

/** Names that begin with the query come first. */
function matchingEntries(entries: readonly BotCommandEntry[], typed: string): readonly BotCommandEntry[] {
  const query = typed.toLowerCase();
  const begins = ({ command }: BotCommandEntry) => command.name.startsWith(query);
  const others = entries.filter((entry) => !begins(entry) && entry.command.name.includes(query));
  return [...entries.filter(begins), ...others];
}

const BotIdentityChip = ({ pubkey }: { readonly pubkey: string }) => (
  <>
    <PersonAvatar pubkey={pubkey} className="size-4 flex-none" />
    <span className="truncate">
      <UserName pubkey={pubkey} />
    </span>
  </>
);

function BotCommandRow({ command: { args, description, name } }: BotCommandEntry) {
  const others = args.slice(SHOWN_ARGS);
  return (
    <span className={COMMAND}>
      <span className="font-semibold">/{name}</span>
      {args.slice(0, SHOWN_ARGS).map((arg) => (
        <span key={arg.name} className={cn('font-mono text-xs', !arg.required && 'text-muted-foreground')}>
          {arg.name}
        </span>
      ))}
      {others.length > 0 && (
        <span title={others.map((arg) => arg.name).join(', ')} className="text-xs text-muted-foreground">
          +{others.length}
        </span>
      )}
      <span className="text-sm text-muted-foreground">{description}</span>
    </span>
  );
}

function findTypedCommand(text: string): TypedQuery | undefined {
  return /^\/[\w-]*$/.test(text) ? { start: 0, query: text.slice(1) } : undefined;
}
