import { useLayoutEffect, useRef, type ReactNode } from 'react';
import { cn } from './cn.ts';

export interface PillTab<Id extends string> {
  readonly id: Id;
  readonly icon: ReactNode;
  readonly label: string;
}

export interface PillTabsProps<Id extends string> {
  readonly tabs: readonly PillTab<Id>[];
  readonly value: Id;
  readonly onChange: (id: Id) => void;
  /** "responsive" leaves phones the label of the selected tab only. */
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
  // Into the middle of the row, where its label has room to unfold.
  useLayoutEffect(() => {
    const tab = row.current?.querySelector('[aria-pressed="true"]');
    if (!row.current || !tab) return;
    const [inner, outer] = [tab.getBoundingClientRect(), row.current.getBoundingClientRect()];
    row.current.scrollLeft += inner.left - outer.left - (outer.width - inner.width) / 2;
  }, [value, tabs.length]);
  return (
    <div ref={row} className={cn('flex gap-1 overflow-x-auto p-1 [scrollbar-width:none]', className)}>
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
