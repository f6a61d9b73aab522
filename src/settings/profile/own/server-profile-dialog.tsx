import { IdCard } from 'lucide-react';
import { useId, useState, type CSSProperties, type FormEvent } from 'react';
import type { ServerProfileFields } from '#src/accounts/lists/server-profile/server-profile-label.ts';
import { useServerProfile, useServerProfileLabel } from '#src/accounts/lists/server-profile/use-server-profile.ts';
import { useCurrentUserProfile } from '#src/core/profiles/use-author.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { profileDisplayName } from '#src/shell/ui/people/display-name.ts';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import type { OwnDialogProps } from './profile-share-dialog.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'serverProfileDialog.title', defaultMessage: 'Server identity' },
  heading: { id: 'serverProfileDialog.heading', defaultMessage: 'server identity' },
  intro: {
    id: 'serverProfileDialog.intro',
    defaultMessage:
      "A nickname, label and color for this server only. They don't change other servers or your global profile.",
  },
  preview: { id: 'serverProfileDialog.preview', defaultMessage: 'Preview' },
  justNow: { id: 'serverProfileDialog.justNow', defaultMessage: 'just now' },
  sample: { id: 'serverProfileDialog.sampleMessage', defaultMessage: 'Hey everyone, glad to be here.' },
  nickname: { id: 'serverProfileDialog.nickname', defaultMessage: 'Nickname' },
  nicknamePlaceholder: { id: 'serverProfileDialog.nicknamePlaceholder', defaultMessage: 'How others see you here' },
  label: { id: 'serverProfileDialog.label', defaultMessage: 'Label' },
  labelPlaceholder: { id: 'serverProfileDialog.labelPlaceholder', defaultMessage: 'A short tag, e.g. “Founder”' },
  usernameColor: { id: 'serverProfileDialog.usernameColor', defaultMessage: 'Username color' },
  reset: { id: 'serverProfileDialog.reset', defaultMessage: 'Reset' },
  customColor: { id: 'serverProfileDialog.customUsernameColor', defaultMessage: 'Custom username color' },
  useColor: { id: 'serverProfileDialog.useColor', defaultMessage: 'Use color {color}' },
  saved: { id: 'serverProfileDialog.saved', defaultMessage: 'Saved' },
  savedDescription: {
    id: 'serverProfileDialog.savedDescription',
    defaultMessage: 'Your server identity has been updated.',
  },
  saveFailed: { id: 'serverProfileDialog.saveFailed', defaultMessage: 'Couldn’t save' },
  pleaseTryAgain: { id: 'serverProfileDialog.pleaseTryAgain', defaultMessage: 'Please try again.' },
});

const SERVER_PROFILE_COLORS = [
  '#f87171',
  '#fb923c',
  '#facc15',
  '#4ade80',
  '#22d3ee',
  '#60a5fa',
  '#a78bfa',
  '#f472b6',
] as const;
const DEFAULT_SERVER_PROFILE_COLOR = '#7c5cff';

export interface ServerProfileDialogProps extends OwnDialogProps {
  readonly relayUrl: string;
}

/** The user's name and label on one server. */
export function ServerProfileDialog({ relayUrl, open, onOpenChange }: ServerProfileDialogProps) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUserProfile();
  const { data: label, isLoading } = useServerProfileLabel(relayUrl, user?.pubkey);
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title)}>
        <ChromeDialogHeader
          icon={<IdCard />}
          title={formatMessage(MESSAGES.heading)}
          description={formatMessage(MESSAGES.intro)}
        />
        <ServerProfileForm
          key={JSON.stringify(label)}
          {...{ relayUrl, label: label ?? {}, isLoading }}
          onDone={() => onOpenChange(false)}
        />
      </ChromeDialogContent>
    </Dialog>
  );
}

interface ServerProfileFormProps {
  readonly relayUrl: string;
  readonly label: ServerProfileFields;
  readonly isLoading: boolean;
  readonly onDone: () => void;
}

function ServerProfileForm({ relayUrl, label: stored, isLoading, onDone }: ServerProfileFormProps) {
  const { formatMessage } = useAppIntl();
  const { user, metadata } = useCurrentUserProfile();
  const { mutateAsync: publish, isPending } = useServerProfile(relayUrl);
  const id = useId();
  const [nickname, setNickname] = useState(stored.nickname ?? '');
  const [label, setLabel] = useState(stored.label ?? '');
  /** Empty for the default colour. */
  const [color, setColor] = useState(stored.color ?? '');
  const onSubmit = async (event: FormEvent) => {
    event.preventDefault();
    if (isPending) return;
    try {
      await publish({ nickname, label, color });
      toast({ title: formatMessage(MESSAGES.saved), description: formatMessage(MESSAGES.savedDescription) });
      onDone();
    } catch (error) {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.saveFailed),
        description: (error instanceof Error && error.message) || formatMessage(MESSAGES.pleaseTryAgain),
      });
    }
  };
  return (
    <form className="grid gap-4" onSubmit={(event) => void onSubmit(event)}>
      <figure className="grid gap-2">
        <figcaption className="caps">{formatMessage(MESSAGES.preview)}</figcaption>
        <div className="settings-panel flex gap-3 p-3">
          {user && <PersonAvatar pubkey={user.pubkey} className="size-9 border-0!" />}
          <div className="min-w-0 border-0!">
            <p className="flex items-baseline gap-2">
              <span
                className={color ? 'name tinted truncate' : 'name truncate'}
                style={{ '--tint': color } as CSSProperties}
              >
                {nickname.trim() || profileDisplayName(metadata, user?.pubkey)}
              </span>
              {label.trim() && <Pill className="self-center">{label.trim()}</Pill>}
              <span className="text-xs text-muted-foreground">{formatMessage(MESSAGES.justNow)}</span>
            </p>
            <p>{formatMessage(MESSAGES.sample)}</p>
          </div>
        </div>
      </figure>
      <fieldset disabled={isLoading} className="grid gap-4">
        <div className="grid gap-1.5">
          <label htmlFor={`${id}-nickname`} className="font-medium">
            {formatMessage(MESSAGES.nickname)}
          </label>
          <Input
            id={`${id}-nickname`}
            value={nickname}
            maxLength={64}
            placeholder={formatMessage(MESSAGES.nicknamePlaceholder)}
            onChange={(event) => setNickname(event.currentTarget.value)}
          />
        </div>
        <div className="grid gap-1.5">
          <label htmlFor={`${id}-label`} className="font-medium">
            {formatMessage(MESSAGES.label)}
          </label>
          <Input
            id={`${id}-label`}
            value={label}
            maxLength={32}
            placeholder={formatMessage(MESSAGES.labelPlaceholder)}
            onChange={(event) => setLabel(event.currentTarget.value)}
          />
        </div>
        <div className="grid gap-2">
          <div className="flex min-h-7 items-center justify-between">
            <span className="font-medium">{formatMessage(MESSAGES.usernameColor)}</span>
            {color && (
              <Button size="small" variant="ghost" onClick={() => setColor('')}>
                {formatMessage(MESSAGES.reset)}
              </Button>
            )}
          </div>
          <div className="flex flex-wrap items-center gap-2">
            <input
              type="color"
              value={color || DEFAULT_SERVER_PROFILE_COLOR}
              aria-label={formatMessage(MESSAGES.customColor)}
              className="size-8 rounded-sm [&::-webkit-color-swatch-wrapper]:p-0 [&::-webkit-color-swatch]:rounded-sm"
              onChange={(event) => setColor(event.currentTarget.value)}
            />
            {SERVER_PROFILE_COLORS.map((swatch) => (
              <button
                key={swatch}
                type="button"
                aria-label={formatMessage(MESSAGES.useColor, { color: swatch })}
                aria-pressed={color.toLowerCase() === swatch}
                className="size-8 rounded-full ring-offset-2 ring-offset-chrome aria-pressed:ring-2"
                style={{ backgroundColor: swatch }}
                onClick={() => setColor(swatch)}
              />
            ))}
          </div>
        </div>
      </fieldset>
      <ChromeDialogFooter>
        <Button variant="ghost" onClick={onDone}>
          {formatMessage(COMMON_MESSAGES.cancel)}
        </Button>
        <Button type="submit" variant="primary" busy={isPending} disabled={isLoading}>
          {formatMessage(isPending ? COMMON_MESSAGES.saving : COMMON_MESSAGES.save)}
        </Button>
      </ChromeDialogFooter>
    </form>
  );
}
