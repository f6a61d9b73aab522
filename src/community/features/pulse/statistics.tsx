import { formatClockTime } from '#src/core/time-format.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ActivityHeatMap } from './charts/activity-heat-map.tsx';
import { type ChartPoint, PulseChart } from './charts/pulse-chart.tsx';
import { changeText } from './figures/change-text.ts';
import { weekdayOf } from './figures/heat-cells.ts';
import type { PulseMetric } from './figures/hour-values.ts';
import type { Span } from './figures/periods.ts';
import type { SeriesPoint } from './figures/pulse-series.ts';
import type { PulseList } from './lists.tsx';
import { PULSE_MESSAGES } from './pulse-messages.ts';
import type { PulseConversation } from './talk/pulse-feed.ts';
import type { Pulse } from './use-pulse.ts';
import type { usePulseChoice } from './use-pulse-choice.ts';

/** Intervals of more than a day are labelled with their first and last day. */
const LONG_SECS = 90_000;
/** 1 January 2024 was a Monday. */
const A_MONDAY = [2024, 0, 1] as const;
const ABOUT = {
  activity: PULSE_MESSAGES.aboutActivity,
  members: PULSE_MESSAGES.aboutMembers,
  online: PULSE_MESSAGES.aboutOnline,
  messages: PULSE_MESSAGES.aboutMessages,
  voice: PULSE_MESSAGES.aboutVoice,
  minutes: PULSE_MESSAGES.aboutMinutes,
} satisfies Record<PulseMetric, unknown>;

export interface StatisticsProps {
  readonly choice: ReturnType<typeof usePulseChoice>;
  readonly pulse: Pulse;
  readonly onOpenList: (list: PulseList) => void;
}

/** The community's activity as charts and figures. */
export function Statistics({ choice, onOpenList, pulse }: StatisticsProps) {
  const intl = useAppIntl();
  const { formatMessage, formatNumber, locale } = intl;
  const { isCompared, metric, period } = choice;
  const { feed, history, isLimited, series } = pulse;
  const { comparison, comparisonReason: reason, range } = series;

  const digits = metric === 'online' || metric === 'voice' ? 1 : 0;
  const formatValue = (value: number) => formatNumber(value, { maximumFractionDigits: digits });
  const dayFormat = new Intl.DateTimeFormat(locale, { day: 'numeric', month: 'short' });
  const day = (secs: number) => dayFormat.format(secs * 1000);
  const axisLabel = (secs: number) => (period === 'day' ? formatClockTime(secs) : day(secs));
  const labelOf = ({ end, isCurrent, start }: SeriesPoint) => {
    const name = end - start > LONG_SECS ? `${day(start)} – ${day(end - 1)}` : axisLabel(start);
    return isCurrent ? `${name} · ${formatMessage(PULSE_MESSAGES.nowPoint)}` : name;
  };
  const points = series.points.map((point): ChartPoint => ({
    id: point.id,
    label: labelOf(point),
    axisLabel: axisLabel(point.start),
    value: point.value,
    previous: point.previous && { label: axisLabel(point.previous.start), value: point.previous.value },
    note:
      point.peak === undefined ? undefined : formatMessage(PULSE_MESSAGES.peak, { count: formatNumber(point.peak) }),
  }));

  // Only these two figures can lead to messages.
  const hasTalk = metric === 'messages' || metric === 'activity';
  const openTalk = (title: string, isMeant: (secs: number) => boolean) => {
    const said = ({ messages }: PulseConversation) => messages.find(({ created_at }) => isMeant(created_at));
    onOpenList({
      title,
      entries: feed.latest.flatMap((conversation) => {
        const message = said(conversation);
        return message ? { conversation, message } : [];
      }),
    });
  };
  const isIn =
    ({ end, start }: Span) =>
    (secs: number) =>
      secs >= start && secs < end;
  const weekdays = (weekday: 'long' | 'short') => {
    const format = new Intl.DateTimeFormat(locale, { weekday });
    const [year, month, first] = A_MONDAY;
    return Array.from({ length: 7 }, (_, index) => format.format(new Date(year, month, first + index)));
  };
  const hourText = (hour: number, minute?: '2-digit') =>
    new Intl.DateTimeFormat(locale, { hour: 'numeric', minute }).format(new Date(...A_MONDAY, hour));

  const isLoading = metric === 'messages' ? pulse.isReading : history.isLoading;
  const subtitle = `${formatMessage(PULSE_MESSAGES[metric])} · ${formatMessage(PULSE_MESSAGES[period])}`;
  return (
    <>
      <PulseChart
        metric={metric}
        period={period}
        onMetricChange={choice.setMetric}
        points={points}
        value={series.value}
        isLoading={isLoading}
        isCompared={isCompared}
        onCompare={choice.setCompared}
        comparisonUnavailable={
          reason && !isLoading
            ? formatMessage(reason === 'all' ? PULSE_MESSAGES.compareAll : PULSE_MESSAGES.compareMissing)
            : undefined
        }
        change={changeText(intl, comparison)}
        about={
          <>
            <strong className="font-semibold">{formatMessage(PULSE_MESSAGES[metric])}</strong>{' '}
            {formatMessage(ABOUT[metric])}
          </>
        }
        formatValue={formatValue}
        onOpenPoint={
          hasTalk
            ? ({ id, label }) => {
                const point = series.points.find((each) => each.id === id);
                if (point) openTalk(label, isIn(point));
              }
            : undefined
        }
      />
      {isLimited && metric === 'messages' && (
        <p role="status" className="text-sm text-muted-foreground">
          {formatMessage(PULSE_MESSAGES.historyError)}
        </p>
      )}
      {period !== 'day' && (
        <ActivityHeatMap
          // Resets the selected cell when the figure changes.
          key={subtitle}
          metric={metric}
          subtitle={subtitle}
          points={series.hourly}
          weekdays={weekdays('short')}
          formatValue={formatValue}
          formatHour={(hour) => hourText(hour)}
          onOpenCell={
            hasTalk
              ? ({ hour, weekday }) =>
                  openTalk(`${weekdays('long')[weekday]}, ${hourText(hour, '2-digit')}`, (secs) => {
                    const date = new Date(secs * 1000);
                    return secs >= range.start && weekdayOf(date) === weekday && date.getHours() === hour;
                  })
              : undefined
          }
        />
      )}
    </>
  );
}
