import { useState } from 'react';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { parseSovraMembership, sovraFrameStyle } from '#src/personal/sovra/membership.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { getAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { ViewedPicture } from './viewed-picture.tsx';

const VIEW_PICTURE = { id: 'profileDialog.viewPicture', defaultMessage: 'View profile picture' };

interface ProfilePictureProps {
  readonly pubkey: string;
  readonly name: string;
  /** Must set the size, and the ring that separates it from the banner. */
  readonly className: string;
  /** Called when the user has closed the full view. */
  readonly onViewed?: () => void;
}

/** A user's avatar over the lower edge of their banner. Pressing it shows the full image. */
export function ProfilePicture({ pubkey, name, className, onViewed }: ProfilePictureProps) {
  const { formatMessage } = useAppIntl();
  const { imeta, metadata } = useAuthor(pubkey).data ?? {};
  const [isViewed, setIsViewed] = useState(false);
  const url = sanitizeMediaUrl(metadata?.picture);
  const close = () => {
    setIsViewed(false);
    onViewed?.();
  };
  return (
    <>
      <button
        type="button"
        disabled={!url}
        aria-label={formatMessage(VIEW_PICTURE)}
        className="w-fit rounded-full"
        {...sovraFrameStyle(parseSovraMembership(metadata)?.frame)}
        onClick={() => setIsViewed(true)}
      >
        <Avatar shape={getAvatarShape(metadata)} className={cn('ring-4', className)}>
          <AvatarImage pubkey={pubkey} src={metadata?.picture} imeta={imeta?.picture} />
          <AvatarFallback>
            <AvatarInitial name={name} pubkey={pubkey} />
          </AvatarFallback>
        </Avatar>
      </button>
      {isViewed && url && <ViewedPicture picture={imeta?.picture ?? { url }} name={name} onClose={close} />}
    </>
  );
}
