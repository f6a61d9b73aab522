import { useEffect, useLayoutEffect, useRef, type ReactNode } from 'react';
import { cn } from '../cn.ts';

export interface PillTab<Id extends string> {
  readonly id: Id;
  readonly icon: ReactNode;
  readonly label: string;
}

export interface PillTabsProps<Id extends string> {
  readonly tabs: readonly PillTab<Id>[];
  readonly value: Id;
  readonly onChange: (id: Id) => void;
  /** With "responsive", only the selected tab has a label on phones. */
  readonly labels?: 'responsive' | 'always';
  readonly className?: string;
}

export function PillTabs<Id extends string>({
  tabs,
  value,
  onChange,
  labels = 'responsive',
  className,
}: PillTabsProps<Id>) {
  const responsive = labels === 'responsive';
  const row = useRef<HTMLDivElement>(null);
  // Scrolls the selected tab to the middle, where its label has room to expand.
  useLayoutEffect(() => centreSelected(row.current), [value, tabs.length]);
  useEffect(() => {
    const resized = new ResizeObserver(() => {
      centreSelected(row.current);
      fadeCutEdges(row.current);
    });
    // The row's own size stays the same when its tabs change.
    for (const element of [row.current, ...(row.current?.children ?? [])]) if (element) resized.observe(element);
    return () => resized.disconnect();
  }, [tabs.length]);
  return (
    <div
      ref={row}
      onScroll={({ currentTarget }) => fadeCutEdges(currentTarget)}
      className={cn(
        'pill-tabs flex gap-1 overflow-x-auto overflow-y-hidden p-1 touch:[scrollbar-width:none]',
        className,
      )}
    >
      {tabs.map(({ id, icon, label }) => {
        const selected = id === value;
        return (
          <button
            key={id}
            type="button"
            aria-pressed={selected}
            aria-label={label}
            className={cn('pill-tab', responsive && selected && 'max-sm:grow')}
            onClick={() => onChange(id)}
          >
            {icon}
            <span className={cn('pill-tab-label', responsive && !selected && 'max-sm:grid-cols-[0fr]')}>
              <span className="overflow-hidden">{label}</span>
            </span>
          </button>
        );
      })}
    </div>
  );
}

function centreSelected(row: HTMLElement | null): void {
  const tab = row?.querySelector('[aria-pressed="true"]');
  if (!row || !tab) return;
  const [inner, outer] = [tab.getBoundingClientRect(), row.getBoundingClientRect()];
  row.scrollLeft += inner.left - outer.left - (outer.width - inner.width) / 2;
}

/** Shows that the row continues beyond an edge. */
function fadeCutEdges(row: HTMLElement | null): void {
  if (!row) return;
  const before = Math.abs(row.scrollLeft);
  const after = row.scrollWidth - row.clientWidth - before;
  row.toggleAttribute('data-cut-start', before > 1);
  row.toggleAttribute('data-cut-end', after > 1);
}
