import { Layers } from 'lucide-react';
import { useRef, useState } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Input, Textarea } from '#src/shell/ui/inputs/input.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import { uploadEncryptedImage } from '#src/media/encrypted/encrypted-image.ts';
import { useMediaUploads } from '#src/media/upload/use-upload-file.ts';
import { updateTopic } from '#src/community/admin/channels/change-channel.ts';
import { createChannel } from '#src/community/admin/channels/create-channel.ts';
import { isValidTopicParent } from '#src/community/admin/channels/topics.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { MAX_NAME_BYTES } from '#src/community/protocol/editions/community-metadata.ts';
import { TOPIC_MAX_BYTES } from '#src/community/protocol/editions/channel-metadata.ts';
import { isAtMostBytes } from '#src/community/protocol/roster/content-values.ts';
import type { TextsByLanguage } from '#src/community/protocol/rules/topic-texts.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { LanguageTabs } from './language-tabs.tsx';
import { TopicIcon } from './topic-icon.tsx';
import { TOPIC_TEXTS } from './topic-messages.ts';
import { topicPathText, type TopicRow } from './topic-rows.ts';
import { useTopicSubscriptions } from './use-topic-subscriptions.ts';
import { useTopics } from './use-topics.ts';

const MESSAGES = messageDescriptorMap({
  avatar: { id: 'topics.avatar', defaultMessage: 'Choose avatar (optional)' },
  removeAvatar: { id: 'topics.removeAvatar', defaultMessage: 'Remove avatar' },
  invalidImage: { id: 'topics.invalidImage', defaultMessage: 'Choose an image file up to 10 MB.' },
  uploadFailed: { id: 'topics.uploadFailed', defaultMessage: "Couldn't upload the avatar." },
  name: { id: 'topics.name', defaultMessage: 'Name' },
  description: { id: 'topics.description', defaultMessage: 'Description (optional)' },
  translations: { id: 'topics.translations', defaultMessage: 'Translations' },
  parent: { id: 'topics.parent', defaultMessage: 'Parent topic (optional)' },
  noParent: { id: 'topics.noParent', defaultMessage: 'No parent — top-level topic' },
  nameTooLong: { id: 'topics.nameTooLong', defaultMessage: 'Name must fit within 64 UTF-8 bytes.' },
  descriptionTooLong: {
    id: 'topics.descriptionTooLong',
    defaultMessage: 'Description must fit within 1024 UTF-8 bytes.',
  },
  saveFailed: { id: 'topics.saveFailed', defaultMessage: "Couldn't save the topic." },
  saved: { id: 'topics.saved', defaultMessage: 'Topic saved' },
  created: { id: 'topics.created', defaultMessage: 'Topic created' },
});
const MAX_ICON_BYTES = 10 * 2 ** 20;
const NO_PARENT = 'none';

export interface TopicEditorProps {
  /** `undefined` for a new topic. */
  readonly topicId?: ChannelId | undefined;
  /** The initial parent of a new topic. */
  readonly parentId?: ChannelId | undefined;
  readonly onClose: () => void;
}

/** The user's changes. All other fields follow what others change in the meantime. */
interface Changes {
  readonly name?: string;
  readonly description?: string;
  readonly parentId?: ChannelId | undefined;
  readonly icon?: EncryptedImageRef | undefined;
  readonly names?: TextsByLanguage;
  readonly descriptions?: TextsByLanguage;
}

export function TopicEditorDialog({ onClose, parentId: firstParent, topicId }: TopicEditorProps) {
  const { formatMessage, locale } = useAppIntl();
  const { channels, community, control } = useCommunityPage();
  const { mutateAsync: create } = useCommunityChange(community, createChannel);
  const { mutateAsync: update } = useCommunityChange(community, updateTopic);
  const { setSubscribed } = useTopicSubscriptions();
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.saveFailed));
  const upload = useRun(formatMessage(MESSAGES.uploadFailed));
  const isBusy = isRunning || upload.isRunning;
  const { topics } = useTopics();
  const topic = topics.find(({ id }) => id === topicId);
  const nameField = useRef<HTMLInputElement>(null);
  const [changes, setChanges] = useState<Changes>({});
  const change = (more: Changes) => setChanges((before) => withChanges(before, more));
  const now = withChanges(topic ?? { parentId: firstParent }, changes);
  const { description = '', descriptions = {}, icon, name = '', names = {}, parentId } = now;

  const tooLong = () => {
    if (![name, ...Object.values(names)].every((text) => isAtMostBytes(text.trim(), MAX_NAME_BYTES))) {
      return MESSAGES.nameTooLong;
    }
    const isShort = [description, ...Object.values(descriptions)].every((text) =>
      isAtMostBytes(text.trim(), TOPIC_MAX_BYTES),
    );
    return isShort ? undefined : MESSAGES.descriptionTooLong;
  };
  const submit = async () => {
    if (!name.trim() || isBusy) return;
    const failure = await run(async () => {
      const problem = tooLong();
      if (problem) throw new Error(formatMessage(problem));
      // Others may have deleted the topic in the meantime. It must not be created again.
      const { name: newName, ...details } = topicId ? changes : now;
      if (topicId) {
        await update({ channelIdHex: topicId, details, ...(newName !== undefined && { name: newName.trim() }) });
        return;
      }
      const parent = channels.find(({ idHex }) => idHex === parentId);
      const made = await create({
        name: name.trim(),
        isPrivate: parent?.isPrivate ?? false,
        topicDetails: details,
      });
      setSubscribed(made.channelIdHex, true);
    });
    if (failure !== undefined) return;
    toast({ title: formatMessage(topicId ? MESSAGES.saved : MESSAGES.created) });
    onClose();
  };
  // Others may have made topics parents of each other. Then the topic keeps its parent until the user chooses another
  // one.
  const parents = topics.filter(
    ({ id }) => id === parentId || (control && isValidTopicParent(topicId, id, control.channels, channels)),
  );

  const title = formatMessage(topicId ? TOPIC_TEXTS.edit : TOPIC_TEXTS.create);

  return (
    <Dialog open onOpenChange={(open) => !open && !isBusy && onClose()}>
      <ChromeDialogContent
        keepsTyped
        title={title}
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          nameField.current?.focus();
        }}
      >
        <ChromeDialogHeader icon={<Layers />} title={title} description={formatMessage(TOPIC_TEXTS.belongs)} />
        <form
          className="grid grid-cols-1 gap-3"
          onSubmit={(event) => {
            event.preventDefault();
            void submit();
          }}
        >
          <IconChoice {...{ icon, name, upload }} disabled={isRunning} onChange={(next) => change({ icon: next })} />
          <Input
            value={name}
            ref={nameField}
            required
            autoComplete="off"
            readOnly={isRunning}
            aria-label={formatMessage(MESSAGES.name)}
            placeholder={formatMessage(MESSAGES.name)}
            onChange={(event) => change({ name: event.currentTarget.value })}
          />
          <Textarea
            value={description}
            readOnly={isRunning}
            aria-label={formatMessage(MESSAGES.description)}
            placeholder={formatMessage(MESSAGES.description)}
            onChange={(event) => change({ description: event.currentTarget.value })}
          />
          <Translations {...{ description, descriptions, name, names, change }} disabled={isRunning} />
          <label className="grid gap-1 font-medium">
            {formatMessage(MESSAGES.parent)}
            <Select
              value={parentId ?? NO_PARENT}
              disabled={isRunning}
              onValueChange={(id) => change({ parentId: id === NO_PARENT ? undefined : (id as ChannelId) })}
            >
              <SelectTrigger aria-label={formatMessage(MESSAGES.parent)}>
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                <SelectItem value={NO_PARENT}>{formatMessage(MESSAGES.noParent)}</SelectItem>
                {parents.map((one: TopicRow) => (
                  <SelectItem key={one.id} value={one.id}>
                    {topicPathText(one, topics, locale)}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          </label>
          {error && <ErrorLine>{error}</ErrorLine>}
          <ChromeDialogFooter>
            <Button variant="ghost" disabled={isBusy} onClick={onClose}>
              {formatMessage(COMMON_MESSAGES.cancel)}
            </Button>
            <Button type="submit" variant="primary" busy={isRunning} disabled={!name.trim() || upload.isRunning}>
              {formatMessage(topicId ? COMMON_MESSAGES.save : COMMON_MESSAGES.create)}
            </Button>
          </ChromeDialogFooter>
        </form>
      </ChromeDialogContent>
    </Dialog>
  );
}

/** Merges translations language by language. */
const withChanges = (before: Changes, more: Changes): Changes => ({
  ...before,
  ...more,
  names: { ...before.names, ...more.names },
  descriptions: { ...before.descriptions, ...more.descriptions },
});

interface TranslationsProps extends Required<Pick<Changes, 'name' | 'names' | 'description' | 'descriptions'>> {
  readonly disabled: boolean;
  readonly change: (changes: Changes) => void;
}

function Translations({ change, description, descriptions, disabled, name, names }: TranslationsProps) {
  const { formatMessage } = useAppIntl();
  const written = [...new Set([...Object.keys(names), ...Object.keys(descriptions)])];
  const [chosen, setChosen] = useState(written[0]);
  const languages = chosen && !written.includes(chosen) ? [...written, chosen] : written;
  return (
    <fieldset className="grid gap-2">
      <legend className="mb-1 font-medium">{formatMessage(MESSAGES.translations)}</legend>
      <LanguageTabs languages={languages} value={chosen} onChange={setChosen} disabled={disabled} />
      {chosen && (
        <>
          <Input
            value={names[chosen] ?? ''}
            lang={chosen}
            readOnly={disabled}
            aria-label={`${formatMessage(MESSAGES.name)} (${chosen.toUpperCase()})`}
            placeholder={name}
            onChange={(event) => change({ names: { [chosen]: event.currentTarget.value } })}
          />
          <Textarea
            value={descriptions[chosen] ?? ''}
            lang={chosen}
            readOnly={disabled}
            aria-label={`${formatMessage(MESSAGES.description)} (${chosen.toUpperCase()})`}
            placeholder={description}
            onChange={(event) => change({ descriptions: { [chosen]: event.currentTarget.value } })}
          />
        </>
      )}
    </fieldset>
  );
}

interface IconChoiceProps {
  readonly name: string;
  readonly icon: EncryptedImageRef | undefined;
  readonly disabled: boolean;
  readonly upload: ReturnType<typeof useRun>;
  readonly onChange: (icon: EncryptedImageRef | undefined) => void;
}

function IconChoice({ disabled, icon, name, onChange, upload: { error, isRunning, run } }: IconChoiceProps) {
  const { formatMessage } = useAppIntl();
  const uploads = useMediaUploads();
  const upload = (file: File | undefined) =>
    file &&
    run(async () => {
      if (!file.type.startsWith('image/') || file.size > MAX_ICON_BYTES) {
        throw new Error(formatMessage(MESSAGES.invalidImage));
      }
      const image = await uploadEncryptedImage(file, uploads);
      if (!image.url) throw new Error(formatMessage(MESSAGES.uploadFailed));
      onChange(image);
    });
  return (
    <div className="flex flex-wrap items-center gap-3">
      <TopicIcon name={name} icon={icon} className="size-16 text-2xl" />
      <label className="btn cut cursor-pointer has-focus-visible:outline-2 has-focus-visible:-outline-offset-3 has-disabled:opacity-60">
        {formatMessage(isRunning ? COMMON_MESSAGES.loading : MESSAGES.avatar)}
        <input
          type="file"
          accept="image/*"
          className="sr-only"
          disabled={disabled || isRunning}
          onChange={({ currentTarget }) => {
            void upload(currentTarget.files?.[0]);
            currentTarget.value = '';
          }}
        />
      </label>
      {icon && (
        <Button variant="ghost" disabled={disabled || isRunning} onClick={() => onChange(undefined)}>
          {formatMessage(MESSAGES.removeAvatar)}
        </Button>
      )}
      {error && <ErrorLine className="w-full">{error}</ErrorLine>}
    </div>
  );
}
