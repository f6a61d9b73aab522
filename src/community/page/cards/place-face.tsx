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
    {src ? <img src={src} alt="" className="size-full object-cover" /> : firstLettersOf(name) || '??'}
  </span>
);

/** An emoji counts as one, and is not cut in half. */
const firstLettersOf = (name: string): string => Array.from(name.trim()).slice(0, 2).join('').toUpperCase();
