import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { FallbackImage } from '#src/media/pictures/fallback-image.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { getAvatarShape, shapedAvatarActiveStyle } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, useShownImage } from '#src/shell/ui/people/avatar.tsx';

export interface CallAvatarProps {
  /** `undefined` for a connection that nobody has claimed. */
  readonly person: Pubkey | undefined;
  readonly isSpeaking?: boolean;
  /** Sets the size. */
  readonly className: string;
}

/** Somebody's avatar, with a ring while they speak. */
export function CallAvatar({ person, isSpeaking = false, className }: CallAvatarProps) {
  const { data } = useAuthor(person);
  const isShaped = getAvatarShape(data?.metadata) !== undefined;
  return (
    <span
      className={cn(
        'inline-flex rounded-full transition-shadow duration-120',
        isSpeaking && !isShaped && 'shadow-[0_0_0_3px_hsl(var(--success)),0_0_1.5rem_hsl(var(--success)/0.5)]',
      )}
      style={isSpeaking && isShaped ? shapedAvatarActiveStyle : undefined}
    >
      {person ? (
        <PersonAvatar pubkey={person} className={className} />
      ) : (
        <Avatar aria-hidden className={className}>
          <AvatarFallback>?</AvatarFallback>
        </Avatar>
      )}
    </span>
  );
}

interface AvatarBackdropProps {
  readonly person: Pubkey | undefined;
  /** Darkens the background, so that what lies over it can be read. */
  readonly veil?: string;
}

/** A person's avatar, blurred, as a background. */
export function AvatarBackdrop({ person, veil = 'bg-black/40' }: AvatarBackdropProps) {
  const { data } = useAuthor(person);
  const { src, imeta } = useShownImage(sanitizeMediaUrl(data?.metadata?.picture), person, data?.imeta?.picture);
  return (
    src && (
      <div aria-hidden className="pointer-events-none absolute inset-0 overflow-hidden">
        <FallbackImage
          src={src}
          imeta={imeta}
          draggable={false}
          className="size-full scale-150 object-cover blur-2xl"
        />
        <div className={cn('absolute inset-0', veil)} />
      </div>
    )
  );
}
