import { Hash, Lock, Server } from 'lucide-react';
import type { ReactNode } from 'react';
import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CommunityTile } from '../join/community-tile.tsx';
import type { AddPreview } from './add-preview.ts';

const MESSAGES = messageDescriptorMap({
  community: { id: 'addDialog.youreJoining', defaultMessage: "You're joining" },
  group: { id: 'addDialog.youreOpeningChannel', defaultMessage: "You're opening the channel" },
  workspace: { id: 'addDialog.youreJoiningWorkspace', defaultMessage: "You're joining the workspace" },
  relay: { id: 'addDialog.youreAddingServer', defaultMessage: "You're adding the server" },
  untitled: { id: 'addDialog.untitled', defaultMessage: 'Untitled' },
  velkWorkspace: { id: 'addDialog.velkWorkspace', defaultMessage: 'Velk workspace · {relay}' },
  encrypted: { id: 'communityListingCard.fallbackName', defaultMessage: 'Encrypted community' },
  communityChannels: {
    id: 'addDialog.encryptedCommunityChannels',
    defaultMessage: 'Encrypted community · {count, plural, one {# channel} other {# channels}}',
  },
});

interface PreviewTexts {
  readonly icon: ReactNode;
  readonly caption: MessageDescriptor;
  readonly title: string;
  readonly subtitle: string;
}

/** Shows where the pasted text leads. */
export function AddPreviewCard({ preview }: { readonly preview: AddPreview }) {
  const { formatMessage } = useAppIntl();
  const describe = (): PreviewTexts => {
    switch (preview.kind) {
      case 'community': {
        const { bundle, channelCount: count, communityId, name } = preview.preview;
        return {
          icon: <CommunityTile {...{ communityId, name }} icon={bundle.icon} className="size-11 rounded-md" />,
          caption: MESSAGES.community,
          title: name,
          // Links contain only private channels, and most have none.
          subtitle:
            count > 0 ? formatMessage(MESSAGES.communityChannels, { count }) : formatMessage(MESSAGES.encrypted),
        };
      }
      case 'group':
        return {
          icon: <Tile icon={<Hash />} />,
          caption: MESSAGES.group,
          title: `#${preview.group.groupId}`,
          subtitle: preview.group.relay,
        };
      case 'workspace': {
        const relay = preview.invite.relayUrl;
        return {
          icon: <Tile icon={<Server />} />,
          caption: MESSAGES.workspace,
          title: preview.name || relay,
          subtitle: preview.description || formatMessage(MESSAGES.velkWorkspace, { relay }),
        };
      }
      case 'relay':
        return {
          icon: <Tile icon={<Server />} />,
          caption: MESSAGES.relay,
          title: preview.name || preview.relay,
          subtitle: preview.description || preview.relay,
        };
    }
  };
  const { caption, icon, subtitle, title } = describe();
  return (
    <div className="flex items-center gap-3 rounded-lg border border-line bg-card p-3">
      {icon}
      <div className="min-w-0 flex-1">
        <p className="text-sm text-muted-foreground">{formatMessage(caption)}</p>
        <p className="truncate font-semibold">
          <bdi>{title || formatMessage(MESSAGES.untitled)}</bdi>
        </p>
        <p className="line-clamp-2 flex items-center gap-1 text-sm wrap-anywhere text-muted-foreground">
          {preview.kind === 'community' && <Lock aria-hidden className="size-3 flex-none stroke-2" />}
          <bdi className="line-clamp-2">{subtitle}</bdi>
        </p>
      </div>
    </div>
  );
}

const Tile = ({ icon }: { readonly icon: ReactNode }) => (
  <span aria-hidden className="grid size-11 flex-none place-items-center rounded-md bg-wash-2">
    {icon}
  </span>
);
