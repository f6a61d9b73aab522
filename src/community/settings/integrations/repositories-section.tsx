import { useQuery } from '@tanstack/react-query';
import { Plus, Unplug } from 'lucide-react';
import { useState } from 'react';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { keepFocusInList } from '#src/shell/ui/focus/keep-focus-in-list.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { detachRepository } from '#src/community/admin/channels/channel-repositories.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { RepositoryLabel } from '#src/community/features/git/picker/repository-label.tsx';
import { resolveGitRepository } from '#src/community/features/git/picker/resolve-git-repository.ts';
import { type GitAttachment, openRepositories } from '#src/community/protocol/rules/channel-git.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { channelNameIn } from '#src/community/sync/channels/local-name.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { ConnectRepositoryDialog } from './connect-repository-dialog.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'communitySettingsView.repo.title', defaultMessage: 'Connected repositories' },
  connect: { id: 'communitySettingsView.repo.connect', defaultMessage: 'Connect repository' },
  none: { id: 'communitySettingsView.repo.none', defaultMessage: 'No repositories connected.' },
  disconnect: { id: 'communitySettingsView.repo.disconnect', defaultMessage: 'Disconnect {name}' },
  confirmDisconnect: {
    id: 'communitySettingsView.repo.confirmDisconnect',
    defaultMessage: 'Disconnect {name} from #{channel}? Historical activity remains attached to its original interval.',
  },
  disconnected: { id: 'communitySettingsView.repo.disconnected', defaultMessage: 'Repository disconnected' },
  disconnectFailed: {
    id: 'communitySettingsView.repo.disconnectFailed',
    defaultMessage: "Couldn't disconnect repository",
  },
});

interface Connection {
  readonly channel: CommunityChannel;
  readonly attachment: GitAttachment;
}

/** The repositories and the channels that show their activity. */
export function RepositoriesSection() {
  const { formatMessage } = useAppIntl();
  const { can, channels, isDissolved } = useCommunityPage();
  const canManage = can.manageChannels && !isDissolved;
  const [isConnecting, setConnecting] = useState(false);
  const connections = channels.flatMap((channel) =>
    openRepositories(channel).map((attachment) => ({ channel, attachment })),
  );
  if (connections.length === 0 && !canManage) return null;
  return (
    <section aria-label={formatMessage(MESSAGES.title)} className="grid grid-cols-1 gap-3">
      <header className="flex min-h-9 flex-wrap items-center justify-between gap-2">
        <h2 className="font-semibold">{formatMessage(MESSAGES.title)}</h2>
        {canManage && channels.length > 0 && (
          <Button size="small" icon={<Plus className="size-4" />} onClick={() => setConnecting(true)}>
            {formatMessage(MESSAGES.connect)}
          </Button>
        )}
      </header>
      {connections.length === 0 && <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.none)}</p>}
      <ul ref={keepFocusInList} className="settings-panel empty:hidden">
        {connections.map((connection) => (
          <ConnectedRepositoryRow
            key={`${connection.channel.idHex}:${connection.attachment.address.coordinate}`}
            canManage={canManage}
            {...connection}
          />
        ))}
      </ul>
      {isConnecting && <ConnectRepositoryDialog onClose={() => setConnecting(false)} />}
    </section>
  );
}

/** The latest announcement of a repository from its relays. */
const announcementKey = ({ address, relayHints }: GitAttachment) =>
  ['git-repository-announcement', address.coordinate, relayHints] as const;
const STALE_MS = 60_000;

function ConnectedRepositoryRow({ attachment, canManage, channel }: Connection & { readonly canManage: boolean }) {
  const { formatMessage, locale } = useAppIntl();
  const { community } = useCommunityPage();
  const { nostr } = useNostr();
  const { isPending, mutateAsync: detach } = useCommunityChange(community, detachRepository);
  const [ask, question] = useQuestion();
  const { address } = attachment;
  const { data } = useQuery({
    queryKey: announcementKey(attachment),
    queryFn: ({ signal }) => resolveGitRepository(nostr, attachment, signal),
    staleTime: STALE_MS,
    retry: 0,
  });
  const name = data?.announcement.name ?? address.identifier;
  const channelName = channelNameIn(channel, locale);

  const disconnect = async () => {
    const label = formatMessage(MESSAGES.disconnect, { name });
    const description = formatMessage(MESSAGES.confirmDisconnect, { name: address.identifier, channel: channelName });
    if (!(await ask({ title: label, description, confirmLabel: label, tone: 'destructive' }))) return;
    try {
      await detach({ channelIdHex: channel.idHex, address: address.coordinate });
      toast({ title: formatMessage(MESSAGES.disconnected), description: address.identifier });
    } catch (error) {
      toastFailure(formatMessage(MESSAGES.disconnectFailed), error);
    }
  };
  return (
    <li className="flex min-h-13 items-center gap-3 px-3 py-2">
      <PersonAvatar pubkey={address.owner} className="size-8" />
      <div className="min-w-0 flex-1">
        <RepositoryLabel owner={address.owner} name={name} />
        <span className="block truncate text-sm text-muted-foreground">#{channelName}</span>
      </div>
      {canManage && (
        <IconButton
          label={formatMessage(MESSAGES.disconnect, { name })}
          data-tip={address.coordinate}
          aria-disabled={isPending}
          onClick={() => isPending || void disconnect()}
        >
          <Unplug />
        </IconButton>
      )}
      {question}
    </li>
  );
}
