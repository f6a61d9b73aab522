import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';

/** Placeholder for a community that is still loading. */
export const CommunityListingCardSkeleton = () => (
  <div aria-hidden className="flex flex-col overflow-hidden rounded-lg border border-line bg-card">
    <Skeleton className="h-24 flex-none rounded-none" />
    <div className="flex flex-1 flex-col gap-2.5 p-3">
      <div className="flex items-center gap-3">
        <Skeleton className="size-11 rounded-md" />
        <div className="grid flex-1 gap-2">
          <Skeleton className="h-4 w-3/5" />
          <Skeleton className="h-3 w-2/5" />
        </div>
      </div>
      <Skeleton className="h-3 w-full" />
      <Skeleton className="mt-auto h-3 w-2/5" />
      <Skeleton className="h-8 w-full" />
    </div>
  </div>
);

/** Placeholder for a theme. */
export const ThemeCardSkeleton = () => <Skeleton className="h-full rounded-lg" />;
