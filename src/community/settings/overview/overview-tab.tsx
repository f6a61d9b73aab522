import { ImagePlus, Link, Pencil, Users } from 'lucide-react';
import { useState } from 'react';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDecryptedImage } from '#src/media/encrypted/use-decrypted-image.ts';
import { ImageLightbox } from '#src/media/lightbox/lightbox.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { useFocusWhenBack } from '#src/shell/ui/focus/use-focus-when-back.ts';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { useDiscoverListings } from '#src/community/admin/listings/use-discover-listings.ts';
import { useCommunityMetadata } from '#src/community/admin/metadata/use-community-metadata.ts';
import { isEncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import type { CommunityMetadata } from '#src/community/protocol/types.ts';
import { communityMark } from '#src/community/view/community-mark.ts';
import { mayOpenInvites } from '#src/community/page/moderation/may-open-invites.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { DisappearingSection } from './disappearing-section.tsx';
import { InlineEditor } from './inline-editor.tsx';
import { useCommunityImages } from './use-community-images.tsx';

const IMAGES = messageDescriptorMap({
  viewBanner: { id: 'communitySettingsView.viewBanner', defaultMessage: 'View banner' },
  addBanner: { id: 'communitySettingsView.addBanner', defaultMessage: 'Add banner' },
  changeBanner: { id: 'communitySettingsView.changeBanner', defaultMessage: 'Change banner' },
  viewIcon: { id: 'communitySettingsView.viewIcon', defaultMessage: 'View icon' },
  addIcon: { id: 'communitySettingsView.addIcon', defaultMessage: 'Add icon' },
  changeIcon: { id: 'communitySettingsView.changeIcon', defaultMessage: 'Change icon' },
});
const MESSAGES = messageDescriptorMap({
  editName: { id: 'communitySettingsView.editName', defaultMessage: 'Edit name' },
  editDescription: { id: 'communitySettingsView.editDescription', defaultMessage: 'Edit description' },
  addDescription: { id: 'communitySettingsView.addDescription', defaultMessage: 'Add a description' },
  descriptionPlaceholder: {
    id: 'communitySettingsView.descriptionPlaceholder',
    defaultMessage: "What's this community about?",
  },
  saveFailed: { id: 'communitySettingsView.saveFailed', defaultMessage: "Couldn't save changes." },
  owner: { id: 'communitySettingsView.owner', defaultMessage: 'Owner' },
  memberCount: {
    id: 'communitySettingsView.memberCount',
    defaultMessage: '{count, plural, one {# member} other {# members}}',
  },
});
const VISIBILITY = messageDescriptorMap({
  listed: { id: 'communitySettingsView.visibility.listed', defaultMessage: 'Public · listed on Discover' },
  public: {
    id: 'communitySettingsView.visibility.public',
    defaultMessage: 'Public · anyone with an invite link can join',
  },
  private: {
    id: 'communitySettingsView.visibility.private',
    defaultMessage: 'Private · join by direct invite only',
  },
  manage: { id: 'communitySettingsView.visibility.manage', defaultMessage: 'Manage' },
});

const imageOf = (value: unknown): EncryptedImageRef | undefined => (isEncryptedImageRef(value) ? value : undefined);

/** A saved text is shown immediately, until the community's metadata differs from `base`. */
interface SavedText {
  readonly base: CommunityMetadata | undefined;
  readonly text: { readonly name?: string; readonly description?: string };
}

/** The community's name, description and images, and its visibility. */
export function OverviewTab() {
  const { formatMessage } = useAppIntl();
  const { can, community, control, isDissolved, members, name: storedName, owner } = useCommunityPage();
  const { isUpdating, updateMetadata } = useCommunityMetadata(community);
  const [error, setError] = useState<string>();
  const [edited, setEdited] = useState<'name' | 'description'>();
  const nameButton = useFocusWhenBack(edited === 'name');
  const descriptionButton = useFocusWhenBack(edited === 'description');
  const images = useCommunityImages(setError);
  const metadata = control?.metadata;
  const [saved, setSaved] = useState<SavedText>();
  const { name = storedName, description = metadata?.description?.trim() ?? '' } =
    saved && saved.base === metadata ? saved.text : {};
  const canManage = can.manageMetadata && !isDissolved;

  const save = async (field: 'name' | 'description', text: string) => {
    setError(undefined);
    try {
      await updateMetadata({ [field]: text });
      setSaved({ base: metadata, text: { [field]: text } });
      // The user may have started editing the other field.
      setEdited((now) => (now === field ? undefined : now));
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || formatMessage(MESSAGES.saveFailed));
    }
  };
  /** Clears the error of the previous text. */
  const edit = (field: typeof edited) => {
    setError(undefined);
    setEdited(field);
  };
  const editing = { isSaving: isUpdating, onCancel: () => edit(undefined) };
  return (
    <div className="grid grid-cols-1 gap-5">
      <Appearance
        images={images}
        icon={imageOf(metadata?.icon)}
        banner={imageOf(metadata?.banner)}
        name={name}
        canManage={canManage}
      />
      <div className="grid justify-items-center gap-2 text-center wrap-anywhere">
        {edited === 'name' ? (
          <InlineEditor
            {...editing}
            label={formatMessage(MESSAGES.editName)}
            initial={name}
            onSave={(text) => void save('name', text)}
          />
        ) : (
          <h2 className={cn('flex items-center gap-2 text-xl font-semibold', canManage && 'ps-10 touch:ps-13')}>
            {name}
            {canManage && (
              <IconButton ref={nameButton} label={formatMessage(MESSAGES.editName)} onClick={() => edit('name')}>
                <Pencil className="size-4" />
              </IconButton>
            )}
          </h2>
        )}
        {edited === 'description' && (
          <InlineEditor
            {...editing}
            multiline
            label={formatMessage(MESSAGES.editDescription)}
            placeholder={formatMessage(MESSAGES.descriptionPlaceholder)}
            initial={description}
            onSave={(text) => void save('description', text)}
          />
        )}
        {edited !== 'description' && description && (
          <p className="whitespace-pre-line text-muted-foreground">
            {description}
            {canManage && (
              <IconButton
                ref={descriptionButton}
                label={formatMessage(MESSAGES.editDescription)}
                className="-my-3 ms-2 inline-grid align-middle"
                onClick={() => edit('description')}
              >
                <Pencil className="size-4" />
              </IconButton>
            )}
          </p>
        )}
        {edited !== 'description' && !description && canManage && (
          <Button ref={descriptionButton} variant="ghost" size="small" onClick={() => edit('description')}>
            {formatMessage(MESSAGES.addDescription)}
          </Button>
        )}
      </div>
      {error && <ErrorLine>{error}</ErrorLine>}
      <div className="grid gap-2">
        {owner && <OwnerRow pubkey={owner} />}
        <p className="flex items-center gap-2">
          <Users aria-hidden className="size-4 text-muted-foreground" />
          {formatMessage(MESSAGES.memberCount, { count: members.length })}
        </p>
        <Visibility />
      </div>
      <DisappearingSection />
      {images.dialog}
    </div>
  );
}

interface AppearanceProps {
  readonly images: ReturnType<typeof useCommunityImages>;
  readonly icon: EncryptedImageRef | undefined;
  readonly banner: EncryptedImageRef | undefined;
  readonly name: string;
  readonly canManage: boolean;
}

function Appearance({ banner, canManage, icon, images, name }: AppearanceProps) {
  const { formatMessage } = useAppIntl();
  const [viewed, setViewed] = useState<EncryptedImageRef>();
  const bannerSrc = useDecryptedImage(banner);
  const iconSrc = useDecryptedImage(icon);
  const buttons = {
    icon: useFocusWhenBack(images.isUploading('icon')),
    banner: useFocusWhenBack(images.isUploading('banner')),
  };
  const { communityId } = useCommunityPage();
  const mark = communityMark(communityId);
  const [initial = '?'] = Array.from(name.trim().toUpperCase());
  const change = (field: 'icon' | 'banner', label: string, className: string) => (
    <IconButton
      ref={buttons[field]}
      label={label}
      disabled={images.isUploading(field)}
      className={`bg-black/60! text-white! ${className}`}
      onClick={() => images.pick(field)}
    >
      {images.isUploading(field) ? <Spinner /> : <ImagePlus className="size-4" />}
    </IconButton>
  );
  return (
    <div className="relative">
      {(bannerSrc || canManage) && (
        <div className="relative aspect-3/1 overflow-hidden rounded-sm border border-line bg-wash">
          {bannerSrc ? (
            <button
              type="button"
              aria-label={formatMessage(IMAGES.viewBanner)}
              className="size-full -outline-offset-4"
              onClick={() => setViewed(banner)}
            >
              <img src={bannerSrc} alt="" className="size-full object-cover" />
            </button>
          ) : (
            <button
              type="button"
              disabled={images.isUploading('banner')}
              className="grid size-full -outline-offset-4 place-items-center text-muted-foreground hover:bg-wash-2"
              onClick={() => images.pick('banner')}
            >
              {formatMessage(IMAGES.addBanner)}
            </button>
          )}
          {canManage && change('banner', formatMessage(IMAGES.changeBanner), 'absolute! end-2 top-2')}
        </div>
      )}
      <div className="relative mx-auto mt-3 size-20">
        {iconSrc ? (
          <button
            type="button"
            aria-label={formatMessage(IMAGES.viewIcon)}
            className="size-full"
            onClick={() => setViewed(icon)}
          >
            <img src={iconSrc} alt="" className="size-full rounded-sm object-cover" />
          </button>
        ) : (
          <span
            aria-hidden
            className="grid size-full place-items-center overflow-hidden rounded-sm bg-wash-2 text-2xl font-semibold"
          >
            {mark ? <img src={mark} alt="" /> : initial}
          </span>
        )}
        {canManage &&
          change(
            'icon',
            formatMessage(iconSrc ? IMAGES.changeIcon : IMAGES.addIcon),
            'absolute! -end-2 -bottom-2 touch:-end-6 touch:-bottom-4',
          )}
      </div>
      {viewed && (
        <ImageLightbox
          src={viewed.url}
          imeta={{
            url: viewed.url,
            encryption: { algorithm: 'aes-gcm', key: viewed.key, nonce: viewed.nonce, ox: viewed.hash },
          }}
          onClose={() => setViewed(undefined)}
        />
      )}
    </div>
  );
}

function OwnerRow({ pubkey }: { readonly pubkey: Pubkey }) {
  const { formatMessage } = useAppIntl();
  return (
    <div className="flex items-center gap-2">
      <PersonAvatar pubkey={pubkey} className="size-6" />
      <UserName pubkey={pubkey} />
      <Pill>{formatMessage(MESSAGES.owner)}</Pill>
    </div>
  );
}

/** Shows whether people can join from outside. */
function Visibility() {
  const { formatMessage } = useAppIntl();
  const page = useCommunityPage();
  const { control, openPane } = page;
  const isPublic = control !== undefined && control.liveInviteLinks.size > 0;
  const { listings } = useDiscoverListings(control, { enabled: isPublic });
  if (!control) return null;
  const visibility = !isPublic ? 'private' : listings.length > 0 ? 'listed' : 'public';
  return (
    <div className="flex items-center gap-2">
      <Link aria-hidden className="size-4 text-muted-foreground" />
      {formatMessage(VISIBILITY[visibility])}
      {mayOpenInvites(page) && (
        <Button variant="ghost" size="small" onClick={() => openPane('invites')}>
          {formatMessage(VISIBILITY.manage)}
        </Button>
      )}
    </div>
  );
}
