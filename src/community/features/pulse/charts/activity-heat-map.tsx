import { useId, useRef, useState, type KeyboardEvent } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { type HeatCell, HOURS_A_DAY, weeklyHeatCells } from '../figures/heat-cells.ts';
import type { PulseMetric, PulsePoint } from '../figures/hour-values.ts';
import { PULSE_MESSAGES } from '../pulse-messages.ts';

export interface ActivityHeatMapProps {
  readonly metric: PulseMetric;
  /** Describes the displayed figure. */
  readonly subtitle: string;
  readonly points: readonly PulsePoint[];
  /** Short names, starting with Monday. */
  readonly weekdays: readonly string[];
  readonly formatValue: (value: number) => string;
  readonly formatHour: (hour: number) => string;
  readonly onOpenCell: ((cell: HeatCell) => void) | undefined;
}

const HOUR_STEP = 4;

/** The community's activity by weekday and hour. */
export function ActivityHeatMap(props: ActivityHeatMapProps) {
  const { formatHour, formatValue, metric, onOpenCell, points, subtitle, weekdays } = props;
  const { formatMessage } = useAppIntl();
  const cells = weeklyHeatCells(points, metric);
  const [selected, setSelected] = useState<number>();
  const grid = useRef<HTMLDivElement>(null);
  const [title, hint] = [useId(), useId()];
  if (cells.length === 0) return null;

  const known = cells.flatMap(({ value }) => value ?? []);
  const top = metric === 'activity' ? 100 : Math.max(1, ...known);
  const labelOf = ({ hour, value, weekday }: HeatCell) =>
    `${weekdays[weekday]}, ${formatHour(hour)} · ${
      value === undefined ? formatMessage(PULSE_MESSAGES.heatUnknown) : formatValue(value)
    }`;
  const onKeyDown = (event: KeyboardEvent) => {
    const next = nextCell(event, selected ?? 0, cells.length - 1);
    if (next === undefined) return;
    event.preventDefault();
    setSelected(next);
    const button = grid.current?.querySelectorAll('button')[next];
    button?.focus({ preventScroll: true });
    button?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  };
  const chosen = selected === undefined ? undefined : cells[selected];
  return (
    <section aria-labelledby={title} className="grid gap-2">
      <div>
        <h3 id={title} className="text-base font-semibold">
          {formatMessage(PULSE_MESSAGES.heatmap)}
        </h3>
        <p role="status" className="num text-sm text-muted-foreground">
          {known.length === 0 ? formatMessage(PULSE_MESSAGES.noData) : chosen ? labelOf(chosen) : subtitle}
        </p>
      </div>
      <p id={hint} hidden>
        {formatMessage(PULSE_MESSAGES.heatKeyboard)}
      </p>
      <div className="-mx-1 overflow-x-auto px-1 py-1">
        <div
          ref={grid}
          role="grid"
          aria-labelledby={title}
          aria-describedby={hint}
          tabIndex={-1}
          onKeyDown={onKeyDown}
          className="grid min-w-lg gap-0.5 text-2xs text-muted-foreground"
        >
          <div aria-hidden className={ROW}>
            {Array.from({ length: HOURS_A_DAY / HOUR_STEP }, (_, index) => (
              <span key={index} style={{ gridColumn: `${index * HOUR_STEP + 2} / span ${HOUR_STEP}` }}>
                {formatHour(index * HOUR_STEP)}
              </span>
            ))}
          </div>
          {weekdays.map((name, weekday) => (
            <div key={name} role="row" className={ROW}>
              <span role="rowheader" className="sticky left-0 z-1 truncate bg-background pe-1 leading-6">
                {name}
              </span>
              {cells.slice(weekday * HOURS_A_DAY, (weekday + 1) * HOURS_A_DAY).map((cell) => {
                const index = weekday * HOURS_A_DAY + cell.hour;
                return (
                  <span key={cell.hour} role="gridcell">
                    <button
                      type="button"
                      aria-label={labelOf(cell)}
                      tabIndex={index === (selected ?? 0) ? 0 : -1}
                      onFocus={() => setSelected(index)}
                      onClick={() => {
                        setSelected(index);
                        if (cell.value !== undefined) onOpenCell?.(cell);
                      }}
                      className={cn(CELL, index === selected && 'ring-2 ring-ring')}
                    >
                      <Shade value={cell.value} top={top} />
                    </button>
                  </span>
                );
              })}
            </div>
          ))}
        </div>
      </div>
      <p aria-hidden className="flex flex-wrap items-center gap-x-4 gap-y-1 text-xs text-muted-foreground">
        <Sample value={undefined} label={formatMessage(PULSE_MESSAGES.heatUnknown)} />
        <Sample value={0} label={formatValue(0)} />
        <Sample value={0.1} label={`${formatMessage(PULSE_MESSAGES.heatLow)} →`} />
        <Sample value={1} label={formatMessage(PULSE_MESSAGES.heatHigh)} />
      </p>
    </section>
  );
}

const ROW = 'grid grid-cols-[2.25rem_repeat(24,minmax(0,1fr))] gap-0.5';
const CELL = 'relative block h-6 w-full overflow-hidden rounded-[3px] bg-background';

const STRIPES = 'bg-[repeating-linear-gradient(135deg,var(--line-field)_0_1px,transparent_1px_4px)]';

/** The darker, the more activity. Unknown hours are striped. */
const Shade = ({ top, value }: { readonly value: number | undefined; readonly top: number }) => (
  <span
    className={cn('absolute inset-0 forced-color-adjust-none', value === undefined ? STRIPES : 'bg-foreground')}
    style={value === undefined ? undefined : { opacity: value === 0 ? 0.08 : 0.2 + 0.8 * Math.min(1, value / top) }}
  />
);

const Sample = ({ label, value }: { readonly value: number | undefined; readonly label: string }) => (
  <span className="flex items-center gap-1.5">
    <span className="relative size-3.5 overflow-hidden rounded-[3px]">
      <Shade value={value} top={1} />
    </span>
    {label}
  </span>
);

/** The left and right arrow keys stay within the day. */
function nextCell({ ctrlKey, key }: KeyboardEvent, at: number, last: number): number | undefined {
  const first = at - (at % HOURS_A_DAY);
  const end = first + HOURS_A_DAY - 1;
  const steps: Readonly<Record<string, number>> = {
    ArrowLeft: Math.max(first, at - 1),
    ArrowRight: Math.min(end, at + 1),
    ArrowUp: Math.max(0, at - HOURS_A_DAY),
    ArrowDown: Math.min(last, at + HOURS_A_DAY),
    Home: ctrlKey ? 0 : first,
    End: ctrlKey ? last : end,
  };
  return steps[key];
}
