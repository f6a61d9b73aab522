import { useQueryClient } from '@tanstack/react-query';
import { Camera, UserRound } from 'lucide-react';
import * as DialogPrimitive from 'radix-ui/dialog';
import { useContext, useEffect, useRef, useState, type ChangeEvent, type SubmitEvent } from 'react';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { profileImetaTags } from '#src/core/profiles/imeta.ts';
import { seedAuthorProfile } from '#src/core/profiles/profile-sync.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostrPublish } from '#src/core/publish/use-nostr-publish.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { PROFILE_KIND } from '#src/accounts/lists/own/profile-tags.ts';
import { useUploadProfileImage } from '#src/media/upload/use-upload-file.ts';
import { hapticImpact } from '#src/shell/gestures/haptics.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { avatarImetaTag, DEFAULT_AVATARS } from './default-avatars.ts';
import { useProfileDraft } from './profile-draft.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'profileStep.title', defaultMessage: 'Set up your profile' },
  choosePhoto: { id: 'profileStep.choosePhoto', defaultMessage: 'Choose a photo' },
  yourName: { id: 'profileStep.yourName', defaultMessage: 'Your name' },
  pictures: { id: 'profileStep.pictures', defaultMessage: 'Pictures to choose from' },
  skipForNow: { id: 'profileStep.skipForNow', defaultMessage: 'Skip for now' },
});
const FAULTS = messageDescriptorMap({
  pickImage: { id: 'profileStep.pickImage', defaultMessage: 'Pick an image' },
  tooBig: { id: 'profileStep.tooBig.title', defaultMessage: 'That image is too big' },
  tooBigDescription: { id: 'profileStep.tooBig.description', defaultMessage: '5MB at most.' },
  uploadFailed: { id: 'profileStep.uploadFailed.title', defaultMessage: "Couldn't upload that" },
  uploadFailedDescription: {
    id: 'profileStep.uploadFailed.description',
    defaultMessage: 'Try again, or pick one of the pictures below.',
  },
  notActive: { id: 'profileStep.notActive.title', defaultMessage: 'Profile not saved' },
  notActiveDescription: {
    id: 'profileStep.notActive.description',
    defaultMessage: "This account isn't active yet. You can set it up from Settings.",
  },
  saveFailed: { id: 'profileStep.saveFailed.title', defaultMessage: "Couldn't save your profile" },
  saveFailedDescription: {
    id: 'profileStep.saveFailed.description',
    defaultMessage: 'Your account is fine. Set a name and picture from Settings.',
  },
});

const MAX_NAME_LENGTH = 64;
const MAX_PICTURE_BYTES = 5 * 2 ** 20;

export interface ProfileStepProps {
  readonly expectedPubkey: Pubkey;
  /** Called when the profile can't get lost any more. */
  readonly onPublished: (event: NostrEvent) => void;
  /** Called once, even if the profile couldn't be saved. */
  readonly onFinish: () => void;
}

/** Name and picture of a new account. Both are optional. */
export function ProfileStep({ expectedPubkey, onPublished, onFinish }: ProfileStepProps) {
  const { formatMessage } = useAppIntl();
  const { user } = useContext(CurrentUserContext);
  const queryClient = useQueryClient();
  const { mutateAsync: publish } = useNostrPublish();
  const { draft, change } = useProfileDraft(expectedPubkey);
  const { isPending: isUploading, upload } = useUploadProfileImage();
  const [isSaving, setIsSaving] = useState(false);
  const isFinished = useRef(false);
  const nameField = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // On touch screens, the keyboard would cover the pictures.
    if (matchMedia('(pointer: fine)').matches) nameField.current?.focus();
  }, []);
  const isBusy = isSaving || isUploading;
  const { picture } = draft;

  const fail = (title: keyof typeof FAULTS, description?: keyof typeof FAULTS) =>
    toast({
      variant: 'destructive',
      title: formatMessage(FAULTS[title]),
      ...(description && { description: formatMessage(FAULTS[description]) }),
    });
  const finish = () => {
    if (isFinished.current) return;
    isFinished.current = true;
    onFinish();
  };
  const onPhoto = async ({ currentTarget }: ChangeEvent<HTMLInputElement>) => {
    const [file] = currentTarget.files ?? [];
    currentTarget.value = ''; // Allows choosing the same file again.
    if (!file) return;
    if (!file.type.startsWith('image/')) return void fail('pickImage');
    if (file.size > MAX_PICTURE_BYTES) return void fail('tooBig', 'tooBigDescription');
    try {
      change({ picture: await upload(file) });
    } catch {
      fail('uploadFailed', 'uploadFailedDescription');
    }
  };
  const save = async (event: SubmitEvent) => {
    event.preventDefault();
    if (isBusy || isFinished.current) return;
    const name = draft.name.trim();
    if (!name && !picture) return finish();
    if (user?.pubkey !== expectedPubkey) {
      fail('notActive', 'notActiveDescription');
      return finish();
    }
    const content = { ...(name && { name }), ...(picture && { picture: picture.url }) };
    const onQueued = (profile: NostrEvent) => {
      if (isFinished.current) return;
      onPublished(profile);
      seedAuthorProfile(queryClient, expectedPubkey, profile);
      finish();
    };
    setIsSaving(true);
    try {
      const tags = profileImetaTags(content, picture ? [picture.imeta] : []);
      onQueued(await publish({ kind: PROFILE_KIND, content: JSON.stringify(content), tags, onQueued }));
    } catch (error) {
      if (!isPublishQueuedError(error)) fail('saveFailed', 'saveFailedDescription');
    }
    setIsSaving(false);
    finish();
  };

  return (
    <form className="grid justify-items-center" onSubmit={(event) => void save(event)}>
      <DialogPrimitive.Title className="chrome-title text-center text-xl">
        {formatMessage(MESSAGES.title)}
      </DialogPrimitive.Title>
      <div className="relative mt-6">
        <Avatar className="size-24">
          <AvatarImage src={picture?.url} />
          <AvatarFallback className="bg-wash-2">
            <UserRound className="size-10 text-muted-foreground" />
          </AvatarFallback>
        </Avatar>
        <PhotoButton busy={isUploading} disabled={isBusy} onChange={(event) => void onPhoto(event)} />
      </div>
      <Input
        ref={nameField}
        aria-label={formatMessage(MESSAGES.yourName)}
        placeholder={formatMessage(MESSAGES.yourName)}
        autoComplete="name"
        autoCapitalize="words"
        maxLength={MAX_NAME_LENGTH}
        value={draft.name}
        onChange={({ currentTarget }) => change({ name: currentTarget.value })}
        className="mt-6 w-full"
      />
      <div role="group" aria-label={formatMessage(MESSAGES.pictures)} className="my-6 grid grid-cols-6 gap-2 sm:gap-3">
        {DEFAULT_AVATARS.map((avatar) => (
          <button
            key={avatar.id}
            type="button"
            disabled={isBusy}
            aria-label={formatMessage(avatar.label)}
            data-tip={formatMessage(avatar.label)}
            aria-pressed={picture?.url === avatar.url}
            onClick={() => {
              hapticImpact('light');
              change({ picture: { url: avatar.url, imeta: avatarImetaTag(avatar) } });
            }}
            className={cn(
              'rounded-full ring-primary ring-offset-3 ring-offset-background transition-[scale] active:scale-95',
              'hover:scale-105 aria-pressed:ring-2 disabled:opacity-50',
            )}
          >
            <Avatar className="block aspect-square h-auto w-11 max-w-full">
              <AvatarImage src={avatar.url} />
            </Avatar>
          </button>
        ))}
      </div>
      <Button type="submit" variant="primary" size="large" className="w-full" busy={isSaving} disabled={isUploading}>
        {formatMessage(isSaving ? COMMON_MESSAGES.saving : COMMON_MESSAGES.continue)}
      </Button>
      <Button variant="ghost" className="mt-2 w-full" disabled={isBusy} onClick={finish}>
        {formatMessage(MESSAGES.skipForNow)}
      </Button>
    </form>
  );
}

interface PhotoButtonProps {
  readonly busy: boolean;
  readonly disabled: boolean;
  readonly onChange: (event: ChangeEvent<HTMLInputElement>) => void;
}

function PhotoButton({ busy, disabled, onChange }: PhotoButtonProps) {
  const { formatMessage } = useAppIntl();
  const file = useRef<HTMLInputElement>(null);
  const label = formatMessage(MESSAGES.choosePhoto);
  return (
    <>
      <button
        type="button"
        aria-label={label}
        data-tip={label}
        disabled={disabled}
        onClick={() => file.current?.click()}
        className="absolute -end-2 -bottom-2 grid size-10 place-items-center rounded-full bg-primary text-primary-foreground ring-4 ring-background"
      >
        {busy ? <Spinner className="size-4" /> : <Camera className="size-4.5" />}
      </button>
      <input ref={file} type="file" accept="image/*" hidden onChange={onChange} />
    </>
  );
}
