import { communityMark } from '#src/community/view/community-mark.ts';
import { cn } from '#src/shell/ui/cn.ts';

interface PlaceAvatarProps {
  readonly name: string;
  /** Only set for communities. */
  readonly communityId?: string | undefined;
  readonly src: string | null | undefined;
  readonly className: string;
}

/** A community's picture or a placeholder. */
export function PlaceAvatar({ name, communityId = '', src, className }: PlaceAvatarProps) {
  const picture = src ?? communityMark(communityId);
  return (
    <span
      aria-hidden
      className={cn(
        'grid flex-none place-items-center overflow-hidden rounded-md bg-primary/15 font-semibold text-primary',
        className,
      )}
    >
      {picture ? <img src={picture} alt="" className="size-full object-cover" /> : firstLetterOf(name)}
    </span>
  );
}

/** Splits by code point, so that an emoji stays intact. */
const firstLetterOf = (name: string): string => Array.from(name.trim().toUpperCase())[0] ?? '·';
