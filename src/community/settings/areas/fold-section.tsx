import { ChevronDown } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { AREAS_MESSAGES } from './areas-messages.ts';

const PREVIEWED = 3;

interface FoldSectionProps {
  readonly label: string;
  readonly icon?: ReactNode;
  /** Number of contained or selected items. 0 hides it. */
  readonly count?: number;
  /** Initial state, until the user toggles the section. */
  readonly isOpenAtFirst: boolean;
  /** Keeps the section open regardless of the user's choice, for example during a search. */
  readonly isHeldOpen?: boolean;
  /** Names of the contained items, shown while collapsed. */
  readonly preview?: readonly string[];
  readonly children: ReactNode;
}

/** A section that is toggled by its heading. */
export function FoldSection(props: FoldSectionProps) {
  const { children, count = 0, icon, isHeldOpen = false, isOpenAtFirst, label, preview = [] } = props;
  const { formatMessage } = useAppIntl();
  const [choice, setChoice] = useState<boolean>();
  const isOpen = isHeldOpen || (choice ?? isOpenAtFirst);
  const others = preview.length - PREVIEWED;
  return (
    <div role="group" aria-label={label} className="min-w-0">
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex min-h-8 w-full items-center gap-1.5 rounded-sm text-start font-medium touch:min-h-11"
        onClick={() => setChoice(!isOpen)}
      >
        {icon}
        <span className="min-w-0 truncate">{label}</span>
        {count > 0 && <span className="text-sm text-muted-foreground tabular-nums">{count}</span>}
        <ChevronDown
          aria-hidden
          className={cn('ms-auto size-4 flex-none text-muted-foreground transition-transform', !isOpen && '-rotate-90')}
        />
      </button>
      {!isOpen && preview.length > 0 && (
        <p className="truncate pb-1 text-sm text-muted-foreground">
          {preview.slice(0, PREVIEWED).join(' · ')}
          {others > 0 && ` ${formatMessage(AREAS_MESSAGES.more, { count: others })}`}
        </p>
      )}
      {isOpen && <div className="pt-1 pb-2">{children}</div>}
    </div>
  );
}
