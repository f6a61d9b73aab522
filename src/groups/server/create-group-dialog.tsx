import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import { Hash, Lock, LockOpen, MessagesSquare, Ticket } from 'lucide-react';
import { useId, useState, type FormEvent } from 'react';
import { useUserGroupListMutation } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { introduceTo } from '#src/core/relay/strange-relays.ts';
import { useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsVelkServer } from '#src/media/sources/use-is-velk-server.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Field } from '#src/shell/ui/inputs/field.tsx';
import { Input, Textarea } from '#src/shell/ui/inputs/input.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useIsMounted } from '#src/shell/ui/use-is-mounted.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import { forgetNewGroup, noteNewGroup } from '../data/new-groups.ts';
import { useCreateGroup } from '../data/use-create-group.ts';
import { useGroupModeration } from '../data/use-group-moderation.ts';
import { relayKeyOf } from '../model/relay-key.ts';
import { MAX_NAME, MAX_TOPIC } from './group-field-limits.ts';
import { OptionRow } from './option-row.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'createGroupDialog.title', defaultMessage: 'Create a channel' },
  heading: { id: 'createGroupDialog.heading', defaultMessage: 'create a channel' },
  intro: {
    id: 'createGroupDialog.intro',
    defaultMessage: "Channels are where your community talks. You'll be its first admin.",
  },
  channelName: { id: 'createGroupDialog.channelName', defaultMessage: 'Channel name' },
  namePlaceholder: { id: 'createGroupDialog.namePlaceholder', defaultMessage: 'general' },
  membersWillSee: {
    id: 'createGroupDialog.membersWillSee',
    defaultMessage: 'Members will see <name>#{slug}</name>',
  },
  topicOptional: { id: 'createGroupDialog.topicOptional', defaultMessage: 'Topic <optional>(optional)</optional>' },
  topicPlaceholder: { id: 'createGroupDialog.topicPlaceholder', defaultMessage: "What's this channel about?" },
  private: { id: 'createGroupDialog.private', defaultMessage: 'Private' },
  privateDescription: {
    id: 'createGroupDialog.privateDescription',
    defaultMessage: 'Only members can read messages.',
  },
  forum: { id: 'createGroupDialog.forum', defaultMessage: 'Forum' },
  forumDescription: {
    id: 'createGroupDialog.forumDescription',
    defaultMessage: 'Threaded posts with votes instead of a chat stream.',
  },
  inviteOnly: { id: 'createGroupDialog.inviteOnly', defaultMessage: 'Invite only' },
  inviteOnlyDescription: {
    id: 'createGroupDialog.inviteOnlyDescription',
    defaultMessage: 'People need an invite code to join.',
  },
  noNip29: {
    id: 'createGroupDialog.noNip29',
    defaultMessage: "This server doesn't list support for NIP-29 groups, so it probably can't host channels.",
  },
  createChannel: { id: 'createGroupDialog.createChannel', defaultMessage: 'Create channel' },
  creating: { id: 'createGroupDialog.creating', defaultMessage: 'Creating…' },
  channelCreated: { id: 'createGroupDialog.channelCreated', defaultMessage: 'Channel created' },
  createFailed: { id: 'createGroupDialog.createFailed', defaultMessage: 'Failed to create the channel.' },
});

const GROUP_ID_BYTES = 8;

export interface CreateGroupDialogProps {
  readonly relayUrl: RelayUrl;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Creates a channel on a server and opens it. */
export function CreateGroupDialog({ onOpenChange, open, relayUrl }: CreateGroupDialogProps) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  return (
    user && (
      <Dialog open={open} onOpenChange={onOpenChange}>
        <ChromeDialogContent title={formatMessage(MESSAGES.title)}>
          <ChromeDialogHeader
            icon={<Hash />}
            title={formatMessage(MESSAGES.heading)}
            description={formatMessage(MESSAGES.intro)}
          />
          <NewGroupForm relayUrl={relayUrl} onClose={() => onOpenChange(false)} />
        </ChromeDialogContent>
      </Dialog>
    )
  );
}

interface NewGroupFormProps {
  readonly relayUrl: RelayUrl;
  readonly onClose: () => void;
}

/** Mounted again each time the dialog opens, so that each new channel has its own id. Retries keep the id. */
function NewGroupForm({ onClose, relayUrl }: NewGroupFormProps) {
  const { formatMessage } = useAppIntl();
  const fieldId = useId();
  const navigate = useNavigate();
  const isOpen = useIsMounted();
  const { user } = useCurrentUser();
  const { data: info } = useRelayInfo(relayUrl);
  const nips = info?.supported_nips ?? [];
  const { isVelk } = useIsVelkServer(relayUrl);
  const [ids] = useState(() => ({ plain: bytesToHex(randomBytes(GROUP_ID_BYTES)), velk: crypto.randomUUID() }));
  const groupId = isVelk ? ids.velk : ids.plain;
  const create = useCreateGroup(relayUrl);
  const { editMetadata } = useGroupModeration(relayUrl, groupId);
  const { mutate: changeList } = useUserGroupListMutation();
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.createFailed));
  const [text, setText] = useState('');
  const [topic, setTopic] = useState('');
  const [isPrivate, setPrivate] = useState(false);
  const [isClosed, setClosed] = useState(false);
  const [isForum, setForum] = useState(false);
  const name = text.trim();
  const slug = channelSlug(name);

  const make = async () => {
    introduceTo(relayUrl);
    const about = topic.trim();
    if (isVelk) {
      await create({
        groupId,
        extraTags: [
          ['name', name],
          ['visibility', isPrivate ? 'private' : 'open'],
          ...(isForum ? [['channel_type', 'forum']] : []),
          ...(about ? [['about', about]] : []),
        ],
      });
      return;
    }
    const patch = { name, ...(about && { about }), isPrivate, isClosed };
    const begun = { pubkey: user?.pubkey ?? '', relay: relayUrl, id: groupId, patch };
    noteNewGroup(begun);
    await create({ groupId, verify: { relaySelf: relayKeyOf(info) } });
    await editMetadata({ patch });
    forgetNewGroup(begun);
  };
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!name || isRunning || (await run(make)) !== undefined) return;
    // The channel exists even if the account's list can't be saved.
    changeList({ type: 'add-group', ref: { id: groupId, relay: relayUrl } });
    toast({ title: formatMessage(MESSAGES.channelCreated), description: name });
    if (!isOpen()) return;
    onClose();
    void navigate(buildRoutePath({ kind: 'nip29', relayUrl, groupId }));
  };
  return (
    <form className="grid grid-cols-1 gap-3" onSubmit={(event) => void submit(event)}>
      <Field id={`${fieldId}-name`} label={formatMessage(MESSAGES.channelName)}>
        <Input
          id={`${fieldId}-name`}
          value={text}
          maxLength={MAX_NAME}
          autoComplete="off"
          placeholder={formatMessage(MESSAGES.namePlaceholder)}
          readOnly={isRunning}
          onChange={(event) => setText(event.currentTarget.value)}
        />
        {slug && (
          <p className="truncate text-sm text-muted-foreground">
            <AppMessage
              {...MESSAGES.membersWillSee}
              values={{ slug, name: (parts) => <strong key="name">{parts}</strong> }}
            />
          </p>
        )}
      </Field>
      <Field
        id={`${fieldId}-topic`}
        label={
          <AppMessage
            {...MESSAGES.topicOptional}
            values={{
              optional: (parts) => (
                <span key="optional" className="font-normal text-muted-foreground">
                  {parts}
                </span>
              ),
            }}
          />
        }
      >
        <Textarea
          id={`${fieldId}-topic`}
          rows={2}
          value={topic}
          maxLength={MAX_TOPIC}
          placeholder={formatMessage(MESSAGES.topicPlaceholder)}
          readOnly={isRunning}
          onChange={(event) => setTopic(event.currentTarget.value)}
        />
      </Field>
      <div>
        <OptionRow
          icon={isPrivate ? <Lock /> : <LockOpen />}
          label={formatMessage(MESSAGES.private)}
          description={formatMessage(MESSAGES.privateDescription)}
          checked={isPrivate}
          disabled={isRunning}
          onCheckedChange={setPrivate}
        />
        {isVelk ? (
          <OptionRow
            icon={<MessagesSquare />}
            label={formatMessage(MESSAGES.forum)}
            description={formatMessage(MESSAGES.forumDescription)}
            checked={isForum}
            disabled={isRunning}
            onCheckedChange={setForum}
          />
        ) : (
          <OptionRow
            icon={<Ticket />}
            label={formatMessage(MESSAGES.inviteOnly)}
            description={formatMessage(MESSAGES.inviteOnlyDescription)}
            checked={isClosed}
            disabled={isRunning}
            onCheckedChange={setClosed}
          />
        )}
      </div>
      {error ? (
        <ErrorLine>{error}</ErrorLine>
      ) : (
        !isVelk &&
        nips.length > 0 &&
        !nips.includes(29) && <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.noNip29)}</p>
      )}
      <ChromeDialogFooter>
        <Button variant="ghost" onClick={onClose}>
          {formatMessage(COMMON_MESSAGES.cancel)}
        </Button>
        <Button type="submit" variant="primary" busy={isRunning} disabled={!name}>
          {formatMessage(isRunning ? MESSAGES.creating : MESSAGES.createChannel)}
        </Button>
      </ChromeDialogFooter>
    </form>
  );
}

/** How a name is shown after "#". The channel keeps the name as typed. */
const channelSlug = (name: string): string =>
  name
    .toLowerCase()
    .replaceAll(/\s+/g, '-')
    .replaceAll(/[^a-z0-9_-]/g, '');
