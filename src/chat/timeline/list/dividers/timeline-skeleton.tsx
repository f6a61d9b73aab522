'use no memo';

import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';

interface SkeletonRow {
  /** Width of the name in rem; rows without one continue the group above. */
  readonly name?: number;
  /** Widths of the text lines in per cent. */
  readonly lines: readonly number[];
}

/** Imitates the rhythm of a real conversation. */
const PATTERN: readonly SkeletonRow[] = [
  { name: 6, lines: [62] },
  { name: 4.5, lines: [48, 71] },
  { lines: [36] },
  { name: 7, lines: [55, 64, 29] },
  { name: 5, lines: [74] },
  { lines: [41, 58] },
  { lines: [33] },
  { name: 8, lines: [67, 45] },
  { name: 4, lines: [58] },
  { lines: [83] },
  { name: 6.5, lines: [36, 70] },
  { lines: [49] },
  { name: 5.5, lines: [61, 44, 30] },
  { lines: [52] },
];

/** A placeholder for the first messages. It is aligned to the bottom, where the newest messages will appear. */
export function TimelineSkeleton() {
  return (
    <div aria-hidden className="flex size-full flex-col justify-end overflow-hidden py-4">
      {[...PATTERN, ...PATTERN].map(({ name, lines }, row) => (
        <div
          key={row}
          className="grid flex-none grid-cols-[2.25rem_minmax(0,1fr)] gap-x-3 py-0.5 pr-6 pl-4 swipes:px-3"
        >
          {name !== undefined && <Skeleton className="mt-2.5 size-9 rounded-full" />}
          <div className="col-start-2 max-w-176">
            {name !== undefined && (
              <div className="mt-4.5 flex gap-2">
                <Skeleton className="h-3" style={{ width: `${name}rem` }} />
                <Skeleton className="h-3 w-8" />
              </div>
            )}
            {lines.map((percent) => (
              <Skeleton key={percent} className="my-1.25 h-3" style={{ width: `${percent}%` }} />
            ))}
          </div>
        </div>
      ))}
    </div>
  );
}
