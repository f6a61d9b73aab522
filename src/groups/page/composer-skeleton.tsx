import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';

/** Replaces the composer until it is known whether the reader may write. */
export const ComposerSkeleton = () => (
  <div aria-hidden className="composer-box flex h-11 items-center gap-3 px-2 touch:h-13">
    <Skeleton className="size-7 rounded-full" />
    <Skeleton className="h-3 w-40 max-w-1/2" />
    <Skeleton className="ms-auto size-7 rounded-full" />
  </div>
);
