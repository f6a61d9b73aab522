import { Check, Ellipsis, GripVertical, Lock, MessageSquareText, Pencil, Shapes, Shield, Trash2 } from 'lucide-react';
import { useState, type RefObject } from 'react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { CHANNEL_KINDS, type ChannelKind } from '#src/core/contracts/channel-kinds.ts';
import { hasVoiceBrokers } from '#src/core/voice/brokers.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { useFocusWhenBack } from '#src/shell/ui/focus/use-focus-when-back.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { DROPDOWN_PARTS, MenuSection } from '#src/chat/timeline/panels/moderation/menu-section.tsx';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { CHANNEL_TRAITS } from '#src/chat/timeline/list/page/channel-traits.ts';
import { renameChannel, setChannelTopic, setChannelView } from '#src/community/admin/channels/change-channel.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { CategorySubmenu } from '#src/community/page/channels/category-submenu.tsx';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { withLocalName } from '#src/community/sync/channels/local-name.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { ChannelAccessPanel, PERMISSIONS, useAccessRights } from './channel-access-panel.tsx';
import { ChannelTopicDialog } from './channel-topic-dialog.tsx';
import { LineForm } from './line-form.tsx';
import { useChannelAction } from './use-channel-action.ts';

const MESSAGES = messageDescriptorMap({
  reorder: {
    id: 'communitySettingsView.channel.reorder',
    defaultMessage: 'Move {name}. Use Alt with the arrow keys, or drag.',
  },
  saveName: { id: 'communitySettingsView.channel.saveName', defaultMessage: 'Save name' },
  name: { id: 'ostrel.channelName', defaultMessage: 'Channel name' },
  renameFailed: { id: 'communitySettingsView.channel.renameFailed', defaultMessage: 'Rename failed' },
  setTopicFailed: {
    id: 'communitySettingsView.channel.setTopicFailed',
    defaultMessage: "Couldn't change the topic",
  },
  typeChanged: {
    id: 'communitySettingsView.channel.typeChanged',
    defaultMessage: '#{name} is now a {type, select, voice {voice} forum {forum} other {text}} channel',
  },
  setViewFailed: {
    id: 'communitySettingsView.channel.setViewFailed',
    defaultMessage: "Couldn't change how the channel opens",
  },
  movedTo: { id: 'communitySettingsView.channel.movedTo', defaultMessage: 'Moved to {name}' },
  removedFromCategory: {
    id: 'communitySettingsView.channel.removedFromCategory',
    defaultMessage: 'Removed from category',
  },
  moveFailed: { id: 'communitySettingsView.channel.moveFailed', defaultMessage: "Couldn't move channel" },
});
const MENU = messageDescriptorMap({
  actions: { id: 'communitySettingsView.channel.actions', defaultMessage: 'Actions for {name}' },
  rename: { id: 'communitySettingsView.channel.rename', defaultMessage: 'Rename' },
  setTopic: { id: 'communitySettingsView.channel.setTopic', defaultMessage: 'Set topic' },
  editTopic: { id: 'communitySettingsView.channel.editTopic', defaultMessage: 'Edit topic' },
  type: { id: 'communitySettingsView.channel.type', defaultMessage: 'Type' },
  access: { id: 'communitySettingsView.channel.access', defaultMessage: 'Channel access' },
  makePrivate: { id: 'communitySettingsView.channel.makePrivateMenu', defaultMessage: 'Make private…' },
  category: { id: 'communitySettingsView.channel.category', defaultMessage: 'Category' },
  delete: { id: 'communitySettingsView.channel.delete', defaultMessage: 'Delete channel' },
});

export interface ChannelSettingsRowProps {
  readonly channel: CommunityChannel;
  readonly canManage: boolean;
}

/** A channel, with its settings for members who manage it. */
export function ChannelSettingsRow({ canManage, channel: stored }: ChannelSettingsRowProps) {
  const { formatMessage, locale } = useAppIntl();
  const { community } = useCommunityPage();
  const { mutateAsync: setTopic } = useCommunityChange(community, setChannelTopic);
  const { isBusy, run } = useChannelAction();
  const [opened, setOpened] = useState<'name' | 'topic' | 'access'>();
  /** Shows a new name immediately. The community's state contains it a moment later. */
  const [renamed, setRenamed] = useState<{ readonly from: CommunityChannel; readonly name: string }>();
  const current = renamed?.from === stored ? { ...stored, name: renamed.name } : stored;
  // Other names can be changed here, so they aren't shown in translation.
  const channel = stored.idHex === MAIN_CHANNEL_ID ? withLocalName(stored, locale) : current;
  const { category, idHex: channelIdHex, isPrivate, name, topic = '', view } = channel;
  const close = () => setOpened(undefined);
  const menuButton = useFocusWhenBack(opened !== undefined || isBusy);
  return (
    <li data-channel={channelIdHex} className="grid grid-cols-1 gap-2 rounded-sm py-1">
      <div className="flex min-h-9 items-center gap-2">
        {canManage && (
          <IconButton
            data-drag-handle=""
            label={formatMessage(MESSAGES.reorder, { name })}
            className="cursor-grab touch-none"
          >
            <GripVertical />
          </IconButton>
        )}
        <ChannelGlyph isPrivate={isPrivate} view={view} className="text-muted-foreground" />
        {opened === 'name' ? (
          <ChannelName
            channel={channel}
            onRenamed={(next) => setRenamed({ from: stored, name: next })}
            onClose={close}
          />
        ) : (
          <div className="min-w-0 flex-1">
            <p className="flex items-baseline gap-2">
              <span className="truncate font-medium">{name}</span>
              {category && <span className="truncate text-xs text-muted-foreground">{category}</span>}
            </p>
            {topic && <p className="truncate text-sm text-muted-foreground">{topic}</p>}
          </div>
        )}
        {canManage && opened !== 'name' && (
          <ChannelActions {...{ channel, isBusy, menuButton, run }} onOpen={setOpened} />
        )}
      </div>
      {opened === 'access' && <ChannelAccessPanel channel={channel} onClose={close} />}
      {opened === 'topic' && (
        <ChannelTopicDialog
          channelName={name}
          initial={topic}
          onClose={close}
          onSubmit={(next) => void run(MESSAGES.setTopicFailed, () => setTopic({ channelIdHex, topic: next }))}
        />
      )}
    </li>
  );
}

interface ChannelActionsProps extends Pick<ReturnType<typeof useChannelAction>, 'isBusy' | 'run'> {
  readonly channel: CommunityChannel;
  readonly menuButton: RefObject<HTMLButtonElement | null>;
  readonly onOpen: (part: 'name' | 'topic' | 'access') => void;
}

function ChannelActions({ channel, isBusy, menuButton, onOpen, run }: ChannelActionsProps) {
  const { formatMessage } = useAppIntl();
  const { channels, community, control } = useCommunityPage();
  const openDialog = useOpenPageDialog();
  const { mutateAsync: setView } = useCommunityChange(community, setChannelView);
  const rights = useAccessRights(channel);
  const { idHex: channelIdHex, isPrivate, name, topic, view: current = 'chat' } = channel;
  const views = CHANNEL_KINDS.filter(
    (view) => view !== 'voice' || view === current || hasVoiceBrokers(control?.metadata),
  );
  const changeView = async (view: ChannelKind) => {
    if (!(await run(MESSAGES.setViewFailed, () => setView({ channelIdHex, view })))) return;
    toast({ title: formatMessage(MESSAGES.typeChanged, { name, type: view }) });
  };
  const toastMoved = (category: string | undefined) =>
    toast({
      title: category
        ? formatMessage(MESSAGES.movedTo, { name: category })
        : formatMessage(MESSAGES.removedFromCategory),
    });
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton ref={menuButton} label={formatMessage(MENU.actions, { name })} disabled={isBusy}>
          <Ellipsis />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="w-52">
        {/* The name of the main channel is defined by the app. */}
        <DropdownMenuItem disabled={channelIdHex === MAIN_CHANNEL_ID} onSelect={() => onOpen('name')}>
          <Pencil />
          {formatMessage(MENU.rename)}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => onOpen('topic')}>
          <MessageSquareText />
          {formatMessage(topic ? MENU.editTopic : MENU.setTopic)}
        </DropdownMenuItem>
        <MenuSection parts={DROPDOWN_PARTS} icon={Shapes} label={formatMessage(MENU.type)} className="w-40">
          {views.map((view) => (
            <DropdownMenuItem key={view} disabled={view === current} onSelect={() => void changeView(view)}>
              <ChannelGlyph view={view} />
              {formatMessage(CHANNEL_TRAITS[view].label)}
            </DropdownMenuItem>
          ))}
        </MenuSection>
        {(rights.makePrivate || rights.makePublic || rights.rotate) && (
          <DropdownMenuItem onSelect={() => onOpen('access')}>
            <Lock />
            {formatMessage(isPrivate ? MENU.access : MENU.makePrivate)}
          </DropdownMenuItem>
        )}
        {rights.permissions && (
          <DropdownMenuItem
            onSelect={() => openDialog({ kind: 'permissions', scope: { kind: 'channel', idHex: channelIdHex, name } })}
          >
            <Shield />
            {formatMessage(PERMISSIONS)}
          </DropdownMenuItem>
        )}
        <CategorySubmenu channel={channel} label={MENU.category} failure={MESSAGES.moveFailed} onMoved={toastMoved} />
        <DropdownMenuSeparator />
        <DropdownMenuItem
          destructive
          disabled={channels.length <= 1 || channelIdHex === MAIN_CHANNEL_ID}
          onSelect={() => openDialog({ kind: 'deleteChannel', channel })}
        >
          <Trash2 />
          {formatMessage(MENU.delete)}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

interface ChannelNameProps {
  readonly channel: CommunityChannel;
  readonly onRenamed: (name: string) => void;
  readonly onClose: () => void;
}

/** Saves the name when the field loses the focus. */
function ChannelName({ channel, onClose, onRenamed }: ChannelNameProps) {
  const { formatMessage } = useAppIntl();
  const { community } = useCommunityPage();
  const { mutateAsync: rename } = useCommunityChange(community, renameChannel);
  const { isBusy, run } = useChannelAction();
  const save = async (name: string) => {
    const isNew = name !== '' && name !== channel.name;
    const isDone = isNew && (await run(MESSAGES.renameFailed, () => rename({ channelIdHex: channel.idHex, name })));
    if (isDone) onRenamed(name);
    onClose();
  };
  return (
    <LineForm
      label={formatMessage(MESSAGES.name)}
      initial={channel.name}
      isBusy={isBusy}
      onSubmit={(name) => void save(name)}
      onLeave={(name) => void save(name)}
      onCancel={onClose}
      button={() => (
        <IconButton type="submit" label={formatMessage(MESSAGES.saveName)} disabled={isBusy}>
          <Check />
        </IconButton>
      )}
    />
  );
}
