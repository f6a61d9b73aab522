import { cn } from '#src/shell/ui/cn.ts';

interface PlaceFaceProps {
  readonly name: string;
  readonly src: string | null | undefined;
  readonly className: string;
}

/** The picture of a community, or the first letters of its name. */
export const PlaceFace = ({ name, src, className }: PlaceFaceProps) => (
  <span
    aria-hidden
    className={cn(
      'grid flex-none place-items-center overflow-hidden rounded-md bg-primary/15 font-semibold text-primary',
      className,
    )}
  >
    {src ? <img src={src} alt="" className="size-full object-cover" /> : name.trim().slice(0, 2).toUpperCase() || '??'}
  </span>
);
