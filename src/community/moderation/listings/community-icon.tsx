import { useDecryptedImage } from '#src/media/encrypted/use-decrypted-image.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { isEncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { communityMark } from '#src/community/view/community-mark.ts';

export interface CommunityIconProps {
  readonly communityId: Hex64;
  /** From the community's metadata. */
  readonly icon: unknown;
  readonly name: string;
  readonly className?: string;
}

/** The icon of any community, even if it isn't open. */
export function CommunityIcon({ className = 'size-9', communityId, icon, name }: CommunityIconProps) {
  const picture = useDecryptedImage(isEncryptedImageRef(icon) ? icon : undefined) ?? communityMark(communityId);
  if (picture) return <img src={picture} alt="" className={cn('flex-none rounded-sm object-cover', className)} />;
  const [letter = '#'] = Array.from(name.trim().toUpperCase());
  return (
    <span aria-hidden className={cn('grid flex-none place-items-center rounded-sm bg-wash-2 font-semibold', className)}>
      {letter}
    </span>
  );
}
