import { ArrowLeft, FolderGit2 } from 'lucide-react';
import { useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { ChromeDialogHeader } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import type { ToastContent } from '#src/shell/ui/toasts/toast.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import type { NewChannelInput } from '#src/community/admin/channels/create-channel.ts';
import { RepositoryLabel } from '#src/community/features/git/picker/repository-label.tsx';
import { RepositoryPicker, type RepositorySelection } from '#src/community/features/git/picker/repository-picker.tsx';
import { openRepositories } from '#src/community/protocol/rules/channel-git.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MESSAGES = messageDescriptorMap({
  headingRepo: { id: 'newChannelDialog.headingRepo', defaultMessage: 'choose a repository' },
  repoDescription: {
    id: 'newChannelDialog.repoDescription',
    defaultMessage: 'Search the public directory, or paste an address from your git client.',
  },
  headingConfirm: { id: 'newChannelDialog.headingConfirm', defaultMessage: 'name the channel' },
  confirmDescription: {
    id: 'newChannelDialog.confirmDescription',
    defaultMessage: 'Its activity appears in the channel and in Projects.',
  },
  channelName: { id: 'newChannelDialog.channelName', defaultMessage: 'Channel name' },
  create: { id: 'newChannelDialog.createRepoChannel', defaultMessage: 'Create repository channel' },
  created: { id: 'newChannelDialog.repoCreated', defaultMessage: 'Repository channel created' },
});

export interface NewRepositoryChannelProps {
  readonly error: string | undefined;
  readonly isRunning: boolean;
  readonly onBack: () => void;
  /** `success`: the toast to show when the channel has been created. */
  readonly onCreate: (input: NewChannelInput, success: ToastContent) => void;
}

/** Creates a channel for a repository's activity: first the repository, then a name. */
export function NewRepositoryChannel({ error, isRunning, onBack, onCreate }: NewRepositoryChannelProps) {
  const { formatMessage } = useAppIntl();
  const { channels } = useCommunityPage();
  const connected = new Set(channels.flatMap(openRepositories).map(({ address }) => address.coordinate));
  const [picked, setPicked] = useState<RepositorySelection>();
  const [text, setText] = useState('');
  const name = text.trim();
  const create = () => {
    if (!picked || !name || isRunning) return;
    const { coordinate: address, displayName, relayHints } = picked;
    onCreate(
      { name, repository: { address, relayHints } },
      { title: formatMessage(MESSAGES.created), description: `#${name} · ${displayName}` },
    );
  };
  return (
    <>
      <ChromeDialogHeader
        icon={<FolderGit2 />}
        title={formatMessage(picked ? MESSAGES.headingConfirm : MESSAGES.headingRepo)}
        description={formatMessage(picked ? MESSAGES.confirmDescription : MESSAGES.repoDescription)}
      />
      <form
        className="grid grid-cols-1 gap-3"
        onSubmit={(event) => {
          event.preventDefault();
          create();
        }}
      >
        {picked ? (
          <>
            <div className="flex items-center gap-3 px-2">
              <PersonAvatar pubkey={picked.owner} className="size-8" />
              <RepositoryLabel owner={picked.owner} name={picked.displayName} />
            </div>
            <Input
              // oxlint-disable-next-line jsx-a11y/no-autofocus -- the next thing that is asked
              autoFocus
              value={text}
              autoComplete="off"
              aria-label={formatMessage(MESSAGES.channelName)}
              placeholder={formatMessage(MESSAGES.channelName)}
              readOnly={isRunning}
              onChange={(event) => setText(event.currentTarget.value)}
            />
            {error && <ErrorLine>{error}</ErrorLine>}
            <Button type="submit" variant="primary" busy={isRunning} disabled={!name}>
              {formatMessage(MESSAGES.create)}
            </Button>
          </>
        ) : (
          <RepositoryPicker
            connected={connected}
            onSelect={(selection) => {
              setPicked(selection);
              setText(selection.identifier.toLowerCase());
            }}
          />
        )}
        <Button
          variant="ghost"
          icon={<ArrowLeft className="size-4" />}
          disabled={isRunning}
          onClick={() => (picked ? setPicked(undefined) : onBack())}
        >
          {formatMessage(COMMON_MESSAGES.back)}
        </Button>
      </form>
    </>
  );
}
