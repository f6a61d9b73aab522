import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { communityMark } from '#src/community/view/community-mark.ts';
import { useDecryptedImage } from '#src/media/encrypted/use-decrypted-image.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { communityGradient, communityHue } from './community-hue.ts';

export interface CommunityTileProps {
  readonly name: string;
  readonly communityId: string;
  readonly icon?: EncryptedImageRef | undefined;
  readonly className?: string;
}

/** A square with the community's icon or mark, or else its first letter on its colour. */
export function CommunityTile({ className, communityId, icon, name }: CommunityTileProps) {
  const picture = useDecryptedImage(icon) ?? communityMark(communityId);
  const [initial = '·'] = Array.from(name.trim().toUpperCase());
  return (
    <span aria-hidden className={cn('grid flex-none place-items-center bg-chrome font-semibold', className)}>
      {picture ? (
        <img src={picture} alt="" className="size-full rounded-[inherit] object-cover" />
      ) : (
        <span
          className="grid size-full place-items-center rounded-[inherit]"
          style={{ backgroundImage: communityGradient(communityHue(communityId)) }}
        >
          {initial}
        </span>
      )}
    </span>
  );
}
