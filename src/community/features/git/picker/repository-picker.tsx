import { FolderGit2 } from 'lucide-react';
import { useState } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { SettingsInfo } from '#src/shell/ui/settings/settings-info.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { useRun } from '#src/shell/ui/use-run.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import type { GitRepository } from '../model/git-repository.ts';
import { isRepositoryInput, parseRepositoryInput } from './parse-repository-input.ts';
import { rankRepositoryMatches, useGitRepositoryDirectory } from './repository-directory.ts';
import { RepositoryLabel } from './repository-label.tsx';
import { resolveGitRepository } from './resolve-git-repository.ts';

const MESSAGES = messageDescriptorMap({
  search: { id: 'repositoryPicker.searchPlaceholder', defaultMessage: 'Search, or paste an address' },
  whatCanIPaste: { id: 'repositoryPicker.whatCanIPaste', defaultMessage: 'What can I paste?' },
  pasteHint: {
    id: 'repositoryPicker.pasteHint',
    defaultMessage:
      'Search the public ngit directory by name, or paste a repository address: an <mono>naddr1…</mono> or an <mono>nostr://</mono> remote from your git client.',
  },
  takeAddress: { id: 'repositoryPicker.useAddress', defaultMessage: 'Use this repository address' },
  resolving: { id: 'repositoryPicker.resolving', defaultMessage: 'Resolving address…' },
  loading: {
    id: 'repositoryPicker.loadingDirectory',
    defaultMessage: 'Loading the public repository directory…',
  },
  recentlyAnnounced: { id: 'repositoryPicker.recentlyAnnounced', defaultMessage: 'Recently announced' },
  unreachable: {
    id: 'repositoryPicker.directoryUnreachable',
    defaultMessage: "Couldn't reach the repository directory. You can still paste an naddr or nostr:// address.",
  },
  noMatches: {
    id: 'repositoryPicker.noMatches',
    defaultMessage: 'No repositories match. Try another name, or paste an naddr / nostr:// address.',
  },
  connected: {
    id: 'repositoryPicker.alreadyConnected',
    defaultMessage: 'Already connected to this community',
  },
  connectedError: {
    id: 'repositoryPicker.alreadyConnectedError',
    defaultMessage: 'This repository is already connected.',
  },
  resolveFailed: {
    id: 'repositoryPicker.resolveFailed',
    defaultMessage: "Couldn't resolve that repository address.",
  },
});

export interface RepositorySelection {
  readonly coordinate: string;
  /** The relays with the repository's activity. */
  readonly relayHints: readonly RelayUrl[];
  readonly displayName: string;
  readonly identifier: string;
  readonly owner: string;
}

export interface RepositoryPickerProps {
  /** The coordinates of repositories that can't be chosen again. */
  readonly connected: ReadonlySet<string>;
  readonly onSelect: (selection: RepositorySelection) => void;
}

/** Finds a repository by its name or address. */
export function RepositoryPicker({ connected, onSelect }: RepositoryPickerProps) {
  const { formatMessage } = useAppIntl();
  const { nostr } = useNostr();
  const directory = useGitRepositoryDirectory();
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.resolveFailed));
  const [text, setText] = useState('');
  const isAddress = isRepositoryInput(text);
  const isUnreachable = directory.isError && !directory.isFetching;
  const matches = isAddress ? [] : rankRepositoryMatches(directory.data ?? [], text);

  const choose = (repository: GitRepository, relayHints: readonly RelayUrl[]) =>
    onSelect({
      coordinate: repository.address.coordinate,
      relayHints,
      displayName: repository.name,
      identifier: repository.identifier,
      owner: repository.owner,
    });
  const resolve = () =>
    run(async () => {
      const { announcement, relayHints } = await resolveGitRepository(nostr, await parseRepositoryInput(text));
      if (connected.has(announcement.address.coordinate)) throw new Error(formatMessage(MESSAGES.connectedError));
      choose(announcement, relayHints);
    });

  return (
    <div className="grid grid-cols-1 gap-2">
      <div className="flex items-center gap-1">
        <SearchField
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog was opened to search
          autoFocus
          className="min-w-0 flex-1"
          placeholder={formatMessage(MESSAGES.search)}
          value={text}
          readOnly={isRunning}
          busy={isRunning}
          onChange={setText}
          onKeyDown={(event) => {
            if (event.key === 'Enter' && isAddress && !isRunning) void resolve();
          }}
        />
        <SettingsInfo label={formatMessage(MESSAGES.whatCanIPaste)}>
          <AppMessage {...MESSAGES.pasteHint} values={{ mono: (parts) => <code>{parts}</code> }} />
        </SettingsInfo>
      </div>
      {isAddress && (
        <button
          type="button"
          disabled={isRunning}
          className="flex min-h-12 w-full min-w-0 items-center gap-3 rounded-sm px-2 text-start hover:bg-wash-2"
          onClick={() => void resolve()}
        >
          {isRunning ? (
            <Spinner className="size-5 flex-none" />
          ) : (
            <FolderGit2 aria-hidden className="size-5 flex-none" />
          )}
          <span className="min-w-0">
            <span className="block">{formatMessage(isRunning ? MESSAGES.resolving : MESSAGES.takeAddress)}</span>
            <span className="block truncate text-sm text-muted-foreground">{text.trim()}</span>
          </span>
        </button>
      )}
      {!isAddress && matches.length === 0 && isUnreachable && (
        <ErrorLine className="px-2 py-3">{formatMessage(MESSAGES.unreachable)}</ErrorLine>
      )}
      {!isAddress && matches.length === 0 && !isUnreachable && (
        <p className="flex items-center gap-2 px-2 py-3 text-sm text-muted-foreground">
          {directory.isFetching && <Spinner className="size-4 flex-none" />}
          {formatMessage(directory.isFetching ? MESSAGES.loading : MESSAGES.noMatches)}
        </p>
      )}
      {matches.length > 0 && (
        <div className="grid max-h-80 grid-cols-1 overflow-y-auto">
          {!text.trim() && (
            <h3 className="caps px-2 pb-1 text-xs text-muted-foreground">
              {formatMessage(MESSAGES.recentlyAnnounced)}
            </h3>
          )}
          {matches.map((repository) => (
            <DirectoryRow
              key={repository.address.coordinate}
              repository={repository}
              isConnected={connected.has(repository.address.coordinate)}
              onSelect={() => choose(repository, repository.relays)}
            />
          ))}
        </div>
      )}
      {error && <ErrorLine>{error}</ErrorLine>}
    </div>
  );
}

interface DirectoryRowProps {
  readonly repository: GitRepository;
  readonly isConnected: boolean;
  readonly onSelect: () => void;
}

function DirectoryRow({ isConnected, onSelect, repository }: DirectoryRowProps) {
  const { formatMessage } = useAppIntl();
  const { description, name, owner } = repository;
  return (
    <button
      type="button"
      disabled={isConnected}
      className="flex min-h-12 w-full min-w-0 items-center gap-3 rounded-sm px-2 py-1 text-start enabled:hover:bg-wash-2 disabled:opacity-60"
      onClick={onSelect}
    >
      <PersonAvatar pubkey={owner} className="size-8" />
      <span className="min-w-0 flex-1">
        <RepositoryLabel owner={owner} name={name} />
        <span className="block truncate text-sm text-muted-foreground">
          {isConnected ? formatMessage(MESSAGES.connected) : description}
        </span>
      </span>
    </button>
  );
}
