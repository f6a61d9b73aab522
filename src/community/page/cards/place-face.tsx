import { communityMark } from '#src/community/view/community-mark.ts';
import { cn } from '#src/shell/ui/cn.ts';

interface PlaceFaceProps {
  readonly name: string;
  /** Missing for places of other kinds. */
  readonly communityId?: string | undefined;
  readonly src: string | null | undefined;
  readonly className: string;
}

/** The picture of a community, or what stands for it. */
export function PlaceFace({ name, communityId = '', src, className }: PlaceFaceProps) {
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

/** An emoji is not cut in half. */
const firstLetterOf = (name: string): string => Array.from(name.trim().toUpperCase())[0] ?? '·';
