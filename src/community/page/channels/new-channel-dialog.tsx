import { ChevronDown, FolderGit2, Hash, Lock } from 'lucide-react';
import { Suspense, useId, useState } from 'react';
import { CHANNEL_KINDS, type ChannelKind } from '#src/core/contracts/channel-kinds.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { hasVoiceBrokers } from '#src/core/voice/brokers.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { ChromeDialogContent, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { RadioButton } from '#src/shell/ui/inputs/radio-button.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { toast, type ToastContent } from '#src/shell/ui/toasts/toast.ts';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { CHANNEL_TRAITS } from '#src/chat/timeline/list/page/channel-traits.ts';
import { createChannel, type NewChannelInput } from '#src/community/admin/channels/create-channel.ts';
import { sortedCategories } from '#src/community/sync/channels/channel-order.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { useTopicSubscriptions } from '#src/community/features/topics/use-topic-subscriptions.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const NewRepositoryChannel = lazyPart(
  'elsewhere',
  async () => (await import('./new-repository-channel.tsx')).NewRepositoryChannel,
);

const MESSAGES = messageDescriptorMap({
  title: { id: 'newChannelDialog.title', defaultMessage: 'Create a channel' },
  heading: { id: 'newChannelDialog.headingText', defaultMessage: 'new channel' },
  forumDescription: {
    id: 'newChannelDialog.forumDescription',
    defaultMessage: 'Titled posts with comments. Discussions that stay findable.',
  },
  chatDescription: {
    id: 'newChannelDialog.chatDescription',
    defaultMessage: 'A live conversation for your community.',
  },
  namePlaceholder: { id: 'newChannelDialog.namePlaceholder', defaultMessage: 'e.g. general, memes, dev-talk' },
  channelName: { id: 'newChannelDialog.channelName', defaultMessage: 'Channel name' },
  channelType: { id: 'newChannelDialog.channelType', defaultMessage: 'Channel type' },
  category: { id: 'newChannelDialog.category', defaultMessage: 'Category' },
  noCategory: { id: 'newChannelDialog.noCategory', defaultMessage: 'No category' },
  createChannel: { id: 'newChannelDialog.createChannel', defaultMessage: 'Create channel' },
  or: { id: 'newChannelDialog.or', defaultMessage: 'or' },
  connectRepository: { id: 'newChannelDialog.connectRepo', defaultMessage: 'Connect a git repository' },
  createFailed: { id: 'newChannelDialog.createFailed', defaultMessage: "Couldn't create the channel." },
});
const ACCESS = messageDescriptorMap({
  access: { id: 'newChannelDialog.access', defaultMessage: 'Access' },
  private: { id: 'newChannelDialog.private', defaultMessage: 'Private' },
  public: { id: 'newChannelDialog.public', defaultMessage: 'Public' },
  privateChannel: { id: 'newChannelDialog.privateChannel', defaultMessage: 'Private channel' },
  rankedDescription: {
    id: 'newChannelDialog.privateChannelDescriptionRanked',
    defaultMessage: 'Its own key, and its permissions decide who can read it.',
  },
  roleDescription: {
    id: 'newChannelDialog.privateChannelDescription',
    defaultMessage: 'Its own key, and a role that decides who can read it.',
  },
  permissionsHint: {
    id: 'newChannelDialog.rankedPermissionsHint',
    defaultMessage:
      "To hide a channel or limit who can post, open Permissions from its menu once it's created. That works on public channels too.",
  },
  roleName: { id: 'newChannelDialog.roleName', defaultMessage: 'Access role name' },
  rolePlaceholderNamed: {
    id: 'newChannelDialog.rolePlaceholderNamed',
    defaultMessage: 'Role name (default: {name})',
  },
  rolePlaceholder: { id: 'newChannelDialog.rolePlaceholder', defaultMessage: 'Role name (default: channel name)' },
  roleHint: {
    id: 'newChannelDialog.roleHint',
    defaultMessage: 'Holders of this role can read the channel. More roles can be added later.',
  },
});
const DONE = messageDescriptorMap({
  privateForum: { id: 'newChannelDialog.privateForumCreated', defaultMessage: 'Private forum created' },
  privateChannel: { id: 'newChannelDialog.privateChannelCreated', defaultMessage: 'Private channel created' },
  privateDescription: {
    id: 'newChannelDialog.privateCreatedDescription',
    defaultMessage: 'Only you can read #{name} so far. Use Add members in the channel menu to let others in.',
  },
  forum: { id: 'newChannelDialog.forumCreated', defaultMessage: 'Forum created' },
  channel: { id: 'newChannelDialog.channelCreated', defaultMessage: 'Channel created' },
});

const DESCRIPTIONS: Readonly<Record<ChannelKind, MessageDescriptor>> = {
  chat: MESSAGES.chatDescription,
  voice: MESSAGES.chatDescription,
  forum: MESSAGES.forumDescription,
};
const NO_CATEGORY = 'none';
const MAX_ROLE_NAME = 64;

export interface NewChannelDialogProps {
  /** The id of the category that is selected initially. */
  readonly category?: string;
  readonly onClose: () => void;
}

/** Creates a channel and opens it. */
export function NewChannelDialog({ category: initialCategory = NO_CATEGORY, onClose }: NewChannelDialogProps) {
  const { formatMessage } = useAppIntl();
  const { community, control, openChannel } = useCommunityPage();
  const { mutateAsync: create } = useCommunityChange(community, createChannel);
  const { setSubscribed } = useTopicSubscriptions();
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.createFailed));
  const offered = CHANNEL_KINDS.filter((kind) => kind !== 'voice' || hasVoiceBrokers(control?.metadata));
  const isRanked = control?.rankedRoster === true;
  const categories = control && isRanked ? sortedCategories(control) : [];
  const [text, setText] = useState('');
  const [view, setView] = useState<ChannelKind>('chat');
  const [category, setCategory] = useState(initialCategory);
  const [isPrivate, setPrivate] = useState(!isRanked);
  const [roleName, setRoleName] = useState('');
  const name = text.trim();
  const [isForRepository, setForRepository] = useState(false);

  const make = async (input: NewChannelInput, success: ToastContent) => {
    let made: ChannelId | undefined;
    const failure = await run(async () => {
      made = (await create(input)).channelIdHex;
    });
    if (failure !== undefined || !made) return;
    setSubscribed(made, true);
    toast(success);
    onClose();
    openChannel(made);
  };
  const submit = () => {
    if (!name || isRunning) return;
    const accessRoleName = roleName.trim();
    const input: NewChannelInput = {
      name,
      ...(isPrivate && { isPrivate, ...(!isRanked && accessRoleName && { accessRoleName }) }),
      ...(view !== 'chat' && { view }),
      ...(isRanked && category !== NO_CATEGORY && { category }),
    };
    const description = isPrivate ? formatMessage(DONE.privateDescription, { name }) : `#${name}`;
    void make(input, { title: formatMessage(doneTitle(view, isPrivate)), description });
  };

  return (
    <Dialog open onOpenChange={(open) => !open && !isRunning && onClose()}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title)}>
        {isForRepository && (
          <Suspense fallback={<Spinner className="mx-auto my-8 size-6" />}>
            <NewRepositoryChannel
              {...{ error, isRunning }}
              onBack={() => setForRepository(false)}
              onCreate={(input, success) => void make(input, success)}
            />
          </Suspense>
        )}
        {!isForRepository && (
          <ChromeDialogHeader
            icon={<Hash />}
            title={formatMessage(MESSAGES.heading)}
            description={formatMessage(DESCRIPTIONS[view])}
          />
        )}
        {!isForRepository && (
          <form
            className="grid grid-cols-1 gap-3"
            onSubmit={(event) => {
              event.preventDefault();
              submit();
            }}
          >
            <Input
              value={text}
              autoComplete="off"
              aria-label={formatMessage(MESSAGES.channelName)}
              placeholder={formatMessage(MESSAGES.namePlaceholder)}
              readOnly={isRunning}
              onChange={(event) => setText(event.currentTarget.value)}
            />
            <div
              role="radiogroup"
              aria-label={formatMessage(MESSAGES.channelType)}
              className="grid grid-cols-[repeat(auto-fit,minmax(5.25rem,1fr))] gap-2"
            >
              {offered.map((kind) => (
                <RadioButton
                  key={kind}
                  name="view"
                  checked={kind === view}
                  disabled={isRunning}
                  onChange={() => setView(kind)}
                >
                  <ChannelGlyph view={kind} className="size-4" />
                  {formatMessage(CHANNEL_TRAITS[kind].label)}
                </RadioButton>
              ))}
            </div>
            {categories.length > 0 && (
              <Select value={category} onValueChange={setCategory} disabled={isRunning}>
                <SelectTrigger aria-label={formatMessage(MESSAGES.category)}>
                  <SelectValue />
                </SelectTrigger>
                <SelectContent>
                  <SelectItem value={NO_CATEGORY}>{formatMessage(MESSAGES.noCategory)}</SelectItem>
                  {categories.map((each) => (
                    <SelectItem key={each.idHex} value={each.idHex}>
                      {each.name || each.idHex.slice(0, 8)}
                    </SelectItem>
                  ))}
                </SelectContent>
              </Select>
            )}
            <Access {...{ isPrivate, isRanked, name, roleName, setPrivate, setRoleName }} />
            {error && <ErrorLine>{error}</ErrorLine>}
            <Button type="submit" variant="primary" busy={isRunning} disabled={!name}>
              {formatMessage(MESSAGES.createChannel)}
            </Button>
            <div className="flex items-center gap-3 text-sm text-muted-foreground">
              <hr className="flex-1 border-line" />
              {formatMessage(MESSAGES.or)}
              <hr className="flex-1 border-line" />
            </div>
            <Button
              icon={<FolderGit2 className="size-4" />}
              disabled={isRunning}
              onClick={() => setForRepository(true)}
            >
              {formatMessage(MESSAGES.connectRepository)}
            </Button>
          </form>
        )}
      </ChromeDialogContent>
    </Dialog>
  );
}

function doneTitle(view: ChannelKind, isPrivate: boolean): MessageDescriptor {
  if (view === 'forum') return isPrivate ? DONE.privateForum : DONE.forum;
  return isPrivate ? DONE.privateChannel : DONE.channel;
}

interface AccessProps {
  readonly name: string;
  readonly isRanked: boolean;
  readonly isPrivate: boolean;
  readonly setPrivate: (isPrivate: boolean) => void;
  readonly roleName: string;
  readonly setRoleName: (text: string) => void;
}

/** Who may read the channel. Collapsed until the user wants to change it. */
function Access({ isPrivate, isRanked, name, roleName, setPrivate, setRoleName }: AccessProps) {
  const { formatMessage } = useAppIntl();
  const [isOpen, setOpen] = useState(false);
  const id = useId();
  const Icon = isPrivate ? Lock : Hash;
  return (
    <div className="frame cut rounded-sm">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={id}
        onClick={() => setOpen(!isOpen)}
        className="flex w-full flex-wrap items-center gap-2 px-3 py-2.5"
      >
        <Icon aria-hidden className="size-4" />
        {formatMessage(ACCESS.access)}
        <span className="ms-auto text-muted-foreground">
          {formatMessage(isPrivate ? ACCESS.private : ACCESS.public)}
        </span>
        <ChevronDown aria-hidden className={cn('size-4 transition-transform', isOpen && 'rotate-180')} />
      </button>
      {isOpen && (
        <div id={id} className="grid gap-3 px-3 pb-3">
          <label className="flex gap-2.5">
            <Checkbox className="mt-0.5" checked={isPrivate} onCheckedChange={(isOn) => setPrivate(isOn === true)} />
            <span>
              {formatMessage(ACCESS.privateChannel)}
              <span className="block text-sm text-muted-foreground">
                {formatMessage(isRanked ? ACCESS.rankedDescription : ACCESS.roleDescription)}
              </span>
            </span>
          </label>
          {isRanked && <p className="text-sm text-muted-foreground">{formatMessage(ACCESS.permissionsHint)}</p>}
          {isPrivate && !isRanked && (
            <div className="grid gap-1.5">
              <Input
                value={roleName}
                maxLength={MAX_ROLE_NAME}
                aria-label={formatMessage(ACCESS.roleName)}
                placeholder={
                  name ? formatMessage(ACCESS.rolePlaceholderNamed, { name }) : formatMessage(ACCESS.rolePlaceholder)
                }
                onChange={(event) => setRoleName(event.currentTarget.value)}
              />
              <p className="text-sm text-muted-foreground">{formatMessage(ACCESS.roleHint)}</p>
            </div>
          )}
        </div>
      )}
    </div>
  );
}
