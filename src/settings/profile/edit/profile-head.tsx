import { BadgeCheck, Camera } from 'lucide-react';
import { useId, useState } from 'react';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { Input, Textarea } from '#src/shell/ui/inputs/input.tsx';
import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { ProfileBanner } from '../profile-banner.tsx';
import { AvatarShapeDialog } from './avatar-shape-dialog.tsx';
import { isNip05Wrong, MAX_PRONOUNS, type ProfileFormValues } from './profile-form.ts';
import type { ImageField } from './use-picked-image.tsx';

const MESSAGES = messageDescriptorMap({
  name: { id: 'profileCard.name', defaultMessage: 'Name' },
  namePlaceholder: { id: 'profileCard.namePlaceholder', defaultMessage: 'Your name' },
  anonymous: { id: 'profileCard.anonymous', defaultMessage: 'Anonymous' },
  pronouns: { id: 'profileCard.pronouns', defaultMessage: 'Pronouns' },
  pronounsPlaceholder: { id: 'profileCard.pronounsPlaceholder', defaultMessage: 'Pronouns' },
  nip05: { id: 'profileCard.nip05', defaultMessage: 'Verified address' },
  nip05Hint: {
    id: 'profileSettings.nip05Hint',
    defaultMessage:
      'Everybody sees this address. It shows which website vouches for you, and is no place for your email.',
  },
  nip05Invalid: {
    id: 'profileSettings.nip05Invalid',
    defaultMessage: 'Write an address such as you@domain.example, or a domain such as domain.example.',
  },
  bio: { id: 'profileCard.bio', defaultMessage: 'Bio' },
  bioPlaceholder: { id: 'profileCard.bioPlaceholder', defaultMessage: 'Write a short bio…' },
  changeBanner: { id: 'profileCard.changeBanner', defaultMessage: 'Change banner' },
  addBanner: { id: 'profileCard.addBanner', defaultMessage: 'Add banner' },
  changeAvatar: { id: 'profileCard.changeAvatar', defaultMessage: 'Change avatar' },
  setAvatarShape: { id: 'profileCard.setAvatarShape', defaultMessage: 'Set avatar shape' },
  removeAvatar: { id: 'profileCard.removeAvatar', defaultMessage: 'Remove avatar' },
});

interface ProfileHeadProps {
  readonly pubkey: string;
  readonly values: ProfileFormValues;
  readonly onChange: (part: Partial<ProfileFormValues>) => void;
  readonly onPickImage: (field: ImageField) => void;
}

/** The profile as others see it, with input fields for the texts. */
export function ProfileHead({ pubkey, values, onChange, onPickImage }: ProfileHeadProps) {
  const { formatMessage } = useAppIntl();
  const { imeta } = useAuthor(pubkey).data ?? {};
  const nip05Hint = useId();
  const isWrong = isNip05Wrong(values.nip05);
  return (
    <SettingsSection>
      <div>
        <button
          type="button"
          aria-label={formatMessage(values.banner ? MESSAGES.changeBanner : MESSAGES.addBanner)}
          className="group relative block w-full"
          onClick={() => onPickImage('banner')}
        >
          <ProfileBanner src={values.banner} imeta={imeta?.banner} />
          <CameraMark className="end-3 bottom-3" />
        </button>
        <div className="grid gap-3 px-4 pb-4">
          <AvatarButton {...{ pubkey, values, onChange, onPickImage }} />
          <Input
            value={values.name}
            aria-label={formatMessage(MESSAGES.name)}
            placeholder={formatMessage(MESSAGES.namePlaceholder)}
            autoComplete="nickname"
            className="name text-lg"
            onChange={(event) => onChange({ name: event.currentTarget.value })}
          />
          <div className="grid gap-3 sm:grid-cols-2">
            <Input
              value={values.pronouns}
              maxLength={MAX_PRONOUNS}
              aria-label={formatMessage(MESSAGES.pronouns)}
              placeholder={formatMessage(MESSAGES.pronounsPlaceholder)}
              autoComplete="off"
              onChange={(event) => onChange({ pronouns: event.currentTarget.value })}
            />
            <div className="relative">
              <Input
                value={values.nip05.replace(/^_@/, '')}
                aria-label={formatMessage(MESSAGES.nip05)}
                aria-invalid={isWrong}
                aria-describedby={nip05Hint}
                placeholder={formatMessage(MESSAGES.nip05)}
                inputMode="url"
                autoComplete="off"
                autoCapitalize="none"
                spellCheck={false}
                className="ps-9!"
                onChange={(event) => onChange({ nip05: event.currentTarget.value })}
              />
              <BadgeCheck
                aria-hidden
                className="pointer-events-none absolute start-3 top-1/2 size-4 -translate-y-1/2 text-muted-foreground"
              />
            </div>
          </div>
          {isWrong ? (
            <ErrorLine id={nip05Hint}>{formatMessage(MESSAGES.nip05Invalid)}</ErrorLine>
          ) : (
            <p id={nip05Hint} className="text-sm text-muted-foreground">
              {formatMessage(MESSAGES.nip05Hint)}
            </p>
          )}
          <Textarea
            value={values.about}
            rows={3}
            aria-label={formatMessage(MESSAGES.bio)}
            placeholder={formatMessage(MESSAGES.bioPlaceholder)}
            className="field-sizing-content resize-none"
            onChange={(event) => onChange({ about: event.currentTarget.value })}
          />
        </div>
      </div>
    </SettingsSection>
  );
}

/** The avatar, with a menu of everything that can be done with it. */
function AvatarButton({ pubkey, values, onChange, onPickImage }: ProfileHeadProps) {
  const { formatMessage } = useAppIntl();
  const { imeta } = useAuthor(pubkey).data ?? {};
  const [isShaping, setIsShaping] = useState(false);
  const name = values.name || formatMessage(MESSAGES.anonymous);
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger
          aria-label={formatMessage(MESSAGES.changeAvatar)}
          className="group relative -mt-12 w-fit rounded-full"
        >
          <Avatar shape={values.shape} className="size-24 ring-4 ring-card">
            <AvatarImage src={sanitizeMediaUrl(values.picture)} imeta={imeta?.picture} />
            <AvatarFallback className="text-3xl">
              <AvatarInitial name={name} pubkey={pubkey} />
            </AvatarFallback>
          </Avatar>
          <CameraMark className="end-0 bottom-0" />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="start">
          <DropdownMenuItem onSelect={() => onPickImage('picture')}>
            {formatMessage(MESSAGES.changeAvatar)}
          </DropdownMenuItem>
          <DropdownMenuItem onSelect={() => setIsShaping(true)}>
            {formatMessage(MESSAGES.setAvatarShape)}
          </DropdownMenuItem>
          {values.picture && (
            <DropdownMenuItem destructive onSelect={() => onChange({ picture: '' })}>
              {formatMessage(MESSAGES.removeAvatar)}
            </DropdownMenuItem>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
      {isShaping && (
        <AvatarShapeDialog
          shape={values.shape}
          onShape={(shape) => onChange({ shape })}
          onClose={() => setIsShaping(false)}
        />
      )}
    </>
  );
}

/** Shows that pressing changes the image, even on touch devices, which have no tooltips. */
const CameraMark = ({ className }: { readonly className: string }) => (
  <span
    aria-hidden
    className={`absolute grid size-8 place-items-center rounded-full bg-black/60 text-white group-hover:bg-black/80 ${className}`}
  >
    <Camera className="size-4" />
  </span>
);
