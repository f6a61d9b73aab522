import { ArrowLeftRight } from 'lucide-react';
import { useId, useRef, useState, type KeyboardEvent, type PointerEvent, type ReactNode } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { claimPointer } from '#src/shell/gestures/pointer-claims.ts';
import { useElementSize } from '#src/shell/gestures/use-element-size.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { RadioButton } from '#src/shell/ui/inputs/radio-button.tsx';
import { SettingsInfo } from '#src/shell/ui/settings/settings-info.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { PULSE_METRICS, type PulseMetric } from '../figures/hour-values.ts';
import type { PulsePeriod } from '../figures/periods.ts';
import { PULSE_MESSAGES } from '../pulse-messages.ts';
import { CHART, chartTop, chartX, chartY, labelledPoints, pointAt, unbrokenRuns } from './line-chart.ts';

export interface ChartPoint {
  readonly id: string;
  readonly label: string;
  /** The short form for the axis. */
  readonly axisLabel: string;
  readonly value: number | undefined;
  /** The corresponding value in the previous period. */
  readonly previous?: { readonly label: string; readonly value: number | undefined } | undefined;
  readonly note?: string | undefined;
}

export interface PulseChartProps {
  readonly metric: PulseMetric;
  readonly period: PulsePeriod;
  readonly onMetricChange: (metric: PulseMetric) => void;
  /** Oldest first. */
  readonly points: readonly ChartPoint[];
  /** The value for the whole period. */
  readonly value: number | undefined;
  readonly isLoading: boolean;
  readonly isCompared: boolean;
  readonly onCompare: (isCompared: boolean) => void;
  /** Why no comparison is available. */
  readonly comparisonUnavailable: string | undefined;
  readonly change: string | undefined;
  readonly about: ReactNode;
  readonly formatValue: (value: number) => string;
  readonly onOpenPoint: ((point: ChartPoint) => void) | undefined;
}

/** The chart of one figure over time. */
export function PulseChart(props: PulseChartProps) {
  const { formatMessage } = useAppIntl();
  const { comparisonUnavailable, isLoading, metric, onMetricChange } = props;
  const title = useId();
  const name = useId();
  return (
    <section aria-labelledby={title} aria-busy={isLoading} className="@container grid gap-3">
      <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
        <h3 id={title} className="text-base font-semibold">
          {formatMessage(PULSE_MESSAGES.statistics)}
        </h3>
        <SettingsInfo label={formatMessage(PULSE_MESSAGES.dataDetails)}>{props.about}</SettingsInfo>
        <Button
          size="small"
          variant="ghost"
          icon={<ArrowLeftRight className="size-4" />}
          className={cn('ms-auto', props.isCompared && !comparisonUnavailable && 'bg-wash-3')}
          aria-pressed={props.isCompared && !comparisonUnavailable}
          aria-disabled={comparisonUnavailable !== undefined}
          data-tip={comparisonUnavailable}
          onClick={() => comparisonUnavailable === undefined && props.onCompare(!props.isCompared)}
        >
          {formatMessage(PULSE_MESSAGES.compare)}
        </Button>
      </div>
      <div
        role="radiogroup"
        aria-label={formatMessage(PULSE_MESSAGES.metric)}
        className="grid grid-cols-3 gap-1.5 @max-[16rem]:grid-cols-2 @min-[40rem]:grid-cols-6"
      >
        {PULSE_METRICS.map((each) => (
          <RadioButton
            key={each}
            name={name}
            size="small"
            variant={each === metric ? 'primary' : 'secondary'}
            className="h-auto! min-h-8 min-w-0 px-1.5! whitespace-normal touch:min-h-11"
            checked={each === metric}
            onChange={() => onMetricChange(each)}
          >
            <span className="truncate">{formatMessage(PULSE_MESSAGES[each])}</span>
          </RadioButton>
        ))}
      </div>
      {isLoading ? (
        <>
          <Skeleton className="h-8 w-32 rounded-sm" />
          <Skeleton className="h-66 rounded-sm" />
        </>
      ) : (
        // Resets the selected point when the figure or period changes.
        <LineChart key={`${metric} ${props.period}`} {...props} />
      )}
    </section>
  );
}

const KEY_STEPS: Readonly<Record<string, (at: number, last: number) => number>> = {
  ArrowLeft: (at) => at - 1,
  ArrowRight: (at) => at + 1,
  Home: () => 0,
  End: (_, last) => last,
};

function LineChart(props: PulseChartProps) {
  const { change, comparisonUnavailable, formatValue, isCompared, metric, onOpenPoint, points, value } = props;
  const { formatMessage } = useAppIntl();
  const [area, { width: measured }] = useElementSize();
  const [selectedId, setSelectedId] = useState<string>();
  /** A click selects a point first, and opens it if it was selected already. */
  const wasSelected = useRef(false);
  /** Prevents the page's swipe gestures while a finger moves over the chart. */
  const claim = useRef<Release>(undefined);
  const letGo = () => claim.current?.();
  const hint = useId();
  const gradient = useId();

  const width = measured || 640;
  const count = points.length;
  const selected = points.findIndex(({ id }) => id === selectedId);
  const point = points[selected];
  const hasPrevious = isCompared && comparisonUnavailable === undefined;
  const values = points.map(({ value }) => value);
  const previous = hasPrevious ? points.map((each) => each.previous?.value) : [];
  const top = chartTop(
    metric,
    [...values, ...previous].filter((value) => value !== undefined),
  );
  const x = (index: number) => chartX(index, count, width);
  const y = (value: number) => chartY(value, top);
  const select = (index: number) => setSelectedId(points[Math.min(count - 1, Math.max(0, index))]?.id);
  const open = () => point?.value !== undefined && onOpenPoint?.(point);

  const onKeyDown = (event: KeyboardEvent) => {
    const step = KEY_STEPS[event.key];
    if (event.key === 'Escape' && point) setSelectedId(undefined);
    else if (event.key === 'Enter') open();
    else if (step) select(step(Math.max(0, selected), count - 1));
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  const selectBelow = ({ clientX, currentTarget }: PointerEvent<HTMLElement>) =>
    select(pointAt(clientX - currentTarget.getBoundingClientRect().left, count, width));

  const lineOf = (run: ReturnType<typeof unbrokenRuns>[number]) =>
    run.map(({ index, value }) => `${x(index)},${y(value)}`).join(' L');
  return (
    <div className="grid gap-1">
      <div className="flex min-w-0 items-center justify-between gap-4">
        <p className="flex flex-wrap items-baseline gap-x-2">
          <span className="num text-xl font-semibold">{value === undefined ? '—' : formatValue(value)}</span>
          <span className="text-sm text-muted-foreground">{formatMessage(PULSE_MESSAGES[`${metric}Unit`])}</span>
          {change && <Pill className="num self-center">{change}</Pill>}
        </p>
        <p role="status" className="num min-h-9 min-w-0 text-end text-sm/4.5">
          {point && <Readout point={point} hasPrevious={hasPrevious} formatValue={formatValue} />}
        </p>
      </div>
      <p id={hint} hidden>
        {formatMessage(PULSE_MESSAGES.keyboardHint)}
      </p>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its keys are its own */}
      <div
        ref={area}
        role="application"
        aria-label={`${formatMessage(PULSE_MESSAGES.chart)}: ${formatMessage(PULSE_MESSAGES[metric])}`}
        aria-describedby={hint}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- and reach it only so
        tabIndex={count > 0 ? 0 : undefined}
        dir="ltr"
        className="relative touch-pan-y select-none"
        onKeyDown={onKeyDown}
        onPointerUp={letGo}
        onPointerCancel={letGo}
        onPointerDown={(event) => {
          claim.current = claimPointer(event.pointerId);
          const before = selectedId;
          selectBelow(event);
          const at = event.currentTarget.getBoundingClientRect().left;
          wasSelected.current = points[pointAt(event.clientX - at, count, width)]?.id === before;
        }}
        onPointerMove={(event) => (event.pointerType === 'mouse' || event.buttons > 0) && selectBelow(event)}
        onClick={() => wasSelected.current && open()}
      >
        <svg
          aria-hidden
          viewBox={`0 0 ${width} ${CHART.height}`}
          className="chart block h-60 w-full overflow-visible text-foreground"
        >
          <defs>
            <linearGradient id={gradient} x1="0" y1="0" x2="0" y2="1">
              <stop offset="0" stopColor="currentColor" stopOpacity="0.22" />
              <stop offset="1" stopColor="currentColor" stopOpacity="0.02" />
            </linearGradient>
          </defs>
          {[0, top / 2, top].map((value) => (
            <g key={value}>
              <path d={`M${CHART.left},${y(value)} H${width - CHART.right}`} className="stroke-line" />
              <text x={CHART.left - 8} y={y(value)} dy="0.35em" textAnchor="end" className={AXIS}>
                {formatValue(value)}
              </text>
            </g>
          ))}
          {labelledPoints(count, width).map((index) => (
            <text
              key={points[index]!.id}
              x={x(index)}
              y={234}
              textAnchor={count === 1 ? 'middle' : index === 0 ? 'start' : index === count - 1 ? 'end' : 'middle'}
              className={AXIS}
            >
              {points[index]!.axisLabel}
            </text>
          ))}
          <g className="text-muted-foreground" fill="none" stroke="currentColor" strokeWidth="1.5">
            {unbrokenRuns(previous).map((run) =>
              run.length > 1 ? (
                <path key={run[0]!.index} d={`M${lineOf(run)}`} strokeDasharray="5 5" />
              ) : (
                <circle key={run[0]!.index} cx={x(run[0]!.index)} cy={y(run[0]!.value)} r="2" />
              ),
            )}
          </g>
          {unbrokenRuns(values).map((run) => (
            <g key={run[0]!.index}>
              {run.length > 1 && (
                <>
                  <path d={`M${x(run[0]!.index)},${y(0)} L${lineOf(run)} V${y(0)} Z`} fill={`url(#${gradient})`} />
                  <path d={`M${lineOf(run)}`} fill="none" stroke="currentColor" strokeWidth="2" />
                </>
              )}
              {run.map(({ index, value }) => (
                <circle
                  key={index}
                  cx={x(index)}
                  cy={y(value)}
                  r={index === selected ? 4.5 : 2.5}
                  fill="currentColor"
                />
              ))}
            </g>
          ))}
          {point && (
            <path
              d={`M${x(selected)},${CHART.top} V${CHART.bottom}`}
              stroke="currentColor"
              strokeDasharray="3 3"
              opacity="0.6"
            />
          )}
        </svg>
        {values.every((value) => value === undefined) && (
          <p className="absolute inset-x-0 top-14 text-center text-muted-foreground">
            {formatMessage(PULSE_MESSAGES.noData)}
          </p>
        )}
      </div>
      {hasPrevious && (
        <p className="flex flex-wrap gap-x-4 gap-y-1 text-xs text-muted-foreground">
          <LineKey label={formatMessage(PULSE_MESSAGES.current)} className="border-foreground" />
          <LineKey label={formatMessage(PULSE_MESSAGES.previous)} className="border-dashed border-muted-foreground" />
        </p>
      )}
    </div>
  );
}

const AXIS = 'num fill-muted-foreground text-2xs';

const LineKey = ({ className, label }: { readonly label: string; readonly className: string }) => (
  <span className="flex items-center gap-1.5">
    <span aria-hidden className={cn('w-5 border-t-2', className)} />
    {label}
  </span>
);

interface ReadoutProps extends Pick<PulseChartProps, 'formatValue'> {
  readonly point: ChartPoint;
  readonly hasPrevious: boolean;
}

/** The selected point as text. */
function Readout({ formatValue, hasPrevious, point }: ReadoutProps) {
  const { formatMessage } = useAppIntl();
  const { label, note, previous, value } = point;
  const textOf = (amount: number | undefined) =>
    amount === undefined ? formatMessage(PULSE_MESSAGES.noData) : formatValue(amount);
  return (
    <>
      <span className="block truncate">
        <strong className="font-semibold">{textOf(value)}</strong> · {label}
        {note && ` · ${note}`}
      </span>
      {hasPrevious && previous && (
        <span className="block truncate text-muted-foreground">
          {textOf(previous.value)} · {previous.label} · {formatMessage(PULSE_MESSAGES.previous)}
        </span>
      )}
    </>
  );
}
