import { ArrowLeft, FolderGit2 } from 'lucide-react';
import { useState } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { attachRepository } from '#src/community/admin/channels/channel-repositories.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { RepositoryLabel } from '#src/community/features/git/picker/repository-label.tsx';
import { RepositoryPicker, type RepositorySelection } from '#src/community/features/git/picker/repository-picker.tsx';
import { openRepositories } from '#src/community/protocol/rules/channel-git.ts';
import { channelNameIn } from '#src/community/sync/channels/local-name.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MESSAGES = messageDescriptorMap({
  connectTitle: { id: 'communitySettingsView.repo.connectTitle', defaultMessage: 'Connect a repository' },
  connectHeading: { id: 'communitySettingsView.repo.connectHeading', defaultMessage: 'connect a repository' },
  channelTitle: { id: 'communitySettingsView.repo.chooseChannelTitle', defaultMessage: 'Choose a channel' },
  channelHeading: { id: 'communitySettingsView.repo.chooseChannelHeading', defaultMessage: 'choose a channel' },
  pickChannel: {
    id: 'communitySettingsView.repo.pickChannel',
    defaultMessage: 'Pick the channel its activity should appear in.',
  },
  taken: { id: 'communitySettingsView.repo.alreadyConnected', defaultMessage: 'Already connected to {name}' },
  connecting: { id: 'communitySettingsView.repo.connecting', defaultMessage: 'Connecting…' },
  allTaken: {
    id: 'communitySettingsView.repo.allTaken',
    defaultMessage:
      'Every channel already has a repository. Add a channel first, or create a repository channel from the channel list.',
  },
  connected: { id: 'communitySettingsView.repo.connected', defaultMessage: 'Repository connected' },
  failed: { id: 'communitySettingsView.repo.connectFailed', defaultMessage: "Couldn't connect repository." },
});

/** Selects a repository and the channel in which its activity will be shown. */
export function ConnectRepositoryDialog({ onClose }: { readonly onClose: () => void }) {
  const { formatMessage, locale } = useAppIntl();
  const { channels, community } = useCommunityPage();
  const { mutateAsync: attach } = useCommunityChange(community, attachRepository);
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.failed));
  const [picked, setPicked] = useState<RepositorySelection>();
  const [connecting, setConnecting] = useState<ChannelId>();
  const taken = new Map(channels.map(({ custom, idHex }) => [idHex, openRepositories({ custom })[0]]));
  const connected = new Set(channels.flatMap(openRepositories).map(({ address }) => address.coordinate));

  const connect = async (channelIdHex: ChannelId) => {
    if (!picked || isRunning) return;
    setConnecting(channelIdHex);
    const { coordinate, displayName, relayHints } = picked;
    const failure = await run(() => attach({ channelIdHex, address: coordinate, relayHints }));
    setConnecting(undefined);
    if (failure !== undefined) return;
    toast({ title: formatMessage(MESSAGES.connected), description: displayName });
    onClose();
  };

  return (
    <Dialog open onOpenChange={(open) => !open && !isRunning && onClose()}>
      <ChromeDialogContent title={formatMessage(picked ? MESSAGES.channelTitle : MESSAGES.connectTitle)}>
        <ChromeDialogHeader
          icon={<FolderGit2 />}
          title={formatMessage(picked ? MESSAGES.channelHeading : MESSAGES.connectHeading)}
          description={picked && formatMessage(MESSAGES.pickChannel)}
        />
        {!picked && <RepositoryPicker connected={connected} onSelect={setPicked} />}
        {picked && (
          <div className="grid grid-cols-1 gap-2">
            <div className="flex items-center gap-3 px-2">
              <PersonAvatar pubkey={picked.owner} className="size-8" />
              <RepositoryLabel owner={picked.owner} name={picked.displayName} />
            </div>
            <ul className="max-h-80 overflow-y-auto">
              {channels.map((channel) => {
                const { idHex, isPrivate, view } = channel;
                const repository = taken.get(idHex);
                const isConnecting = idHex === connecting;
                return (
                  <li key={idHex}>
                    <button
                      type="button"
                      disabled={isRunning || repository !== undefined}
                      className="flex min-h-11 w-full min-w-0 items-center gap-2 rounded-sm px-2 py-1 text-start enabled:hover:bg-wash-2 disabled:opacity-60"
                      onClick={() => void connect(idHex)}
                    >
                      <ChannelGlyph isPrivate={isPrivate} view={view} />
                      <span className="min-w-0 flex-1">
                        <span className="block truncate">{channelNameIn(channel, locale)}</span>
                        {(isConnecting || repository) && (
                          <span className="block truncate text-sm text-muted-foreground">
                            {isConnecting
                              ? formatMessage(MESSAGES.connecting)
                              : formatMessage(MESSAGES.taken, { name: repository?.address.identifier ?? '' })}
                          </span>
                        )}
                      </span>
                      {isConnecting && <Spinner className="size-4" />}
                    </button>
                  </li>
                );
              })}
            </ul>
            {!isRunning && channels.every(({ idHex }) => taken.get(idHex)) && (
              <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.allTaken)}</p>
            )}
            {error && <ErrorLine>{error}</ErrorLine>}
            <Button
              variant="ghost"
              icon={<ArrowLeft className="size-4" />}
              disabled={isRunning}
              onClick={() => setPicked(undefined)}
            >
              {formatMessage(COMMON_MESSAGES.back)}
            </Button>
          </div>
        )}
      </ChromeDialogContent>
    </Dialog>
  );
}
