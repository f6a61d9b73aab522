import { deviceMs } from '#src/core/clock.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { heatLevel, heatMapWeeks, localDayKey } from './project-repositories.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'projectsView.contributionActivity', defaultMessage: 'Contribution activity' },
  dayEvents: {
    id: 'projectsView.dayEvents',
    defaultMessage: '{count, plural, one {# event} other {# events}} · {date}',
  },
  dayNoActivity: { id: 'projectsView.dayNoActivity', defaultMessage: 'No activity · {date}' },
  less: { id: 'projectsView.less', defaultMessage: 'Less' },
  more: { id: 'projectsView.more', defaultMessage: 'More' },
});
const LEVELS = [
  { id: 'projectsView.level.none', defaultMessage: 'No activity' },
  { id: 'projectsView.level.1', defaultMessage: '1–2 events' },
  { id: 'projectsView.level.2', defaultMessage: '3–5 events' },
  { id: 'projectsView.level.3', defaultMessage: '6–9 events' },
  { id: 'projectsView.level.4', defaultMessage: '10+ events' },
];
const TINTS = ['bg-wash-3', 'bg-primary/30', 'bg-primary/50', 'bg-primary/75', 'bg-primary'];
const WEEKS = 26;
const WEEKS_A_LABEL = 3;

/** The activity on each day of the last half year. */
export function ContributionHeatMap({ counts }: { readonly counts: ReadonlyMap<string, number> }) {
  const { formatMessage, locale } = useAppIntl();
  const weeks = heatMapWeeks(new Date(deviceMs()), WEEKS);
  const monthOf = (date: Date | undefined) => date?.toLocaleDateString(locale, { month: 'short' }) ?? '';
  const tipOf = (day: Date): string => {
    const date = day.toLocaleDateString(locale, { month: 'short', day: 'numeric' });
    const count = counts.get(localDayKey(day)) ?? 0;
    return formatMessage(count > 0 ? MESSAGES.dayEvents : MESSAGES.dayNoActivity, { count, date });
  };
  const busy = weeks.flat().filter((day) => counts.has(localDayKey(day)));
  const labels = monthLabels(weeks.map(([first]) => monthOf(first)));
  return (
    <section aria-label={formatMessage(MESSAGES.title)} className="grid grid-cols-1 gap-2">
      <h2 className="font-semibold">{formatMessage(MESSAGES.title)}</h2>
      {/* For screen readers: a list of the days with activity. */}
      <ul className="sr-only">
        {busy.map((day) => (
          <li key={day.getTime()}>{tipOf(day)}</li>
        ))}
      </ul>
      <div aria-hidden className="max-w-176 overflow-hidden">
        <div className="flex gap-1 text-2xs text-muted-foreground">
          {labels.map((label, week) => (
            <span key={week} className="w-0 flex-1 whitespace-nowrap">
              {label}
            </span>
          ))}
        </div>
        <div className="flex gap-0.5 md:gap-1">
          {weeks.map((days, week) => (
            <div key={week} className="grid flex-1 content-start gap-0.5 md:gap-1">
              {days.map((day) => (
                <span
                  key={day.getTime()}
                  data-tip={tipOf(day)}
                  className={`aspect-square rounded-[2px] ${TINTS[heatLevel(counts.get(localDayKey(day)) ?? 0)]}`}
                />
              ))}
            </div>
          ))}
        </div>
      </div>
      <p aria-hidden className="flex items-center gap-1 text-xs text-muted-foreground">
        {formatMessage(MESSAGES.less)}
        {LEVELS.map((level, index) => (
          <span key={level.id} data-tip={formatMessage(level)} className={`size-3 rounded-[2px] ${TINTS[index]}`} />
        ))}
        {formatMessage(MESSAGES.more)}
      </p>
    </section>
  );
}

/** Labels each month once, where there is enough room. */
function monthLabels(months: readonly string[]): readonly string[] {
  let labelled = -WEEKS_A_LABEL;
  return months.map((month, week) => {
    if (month === months[week - 1] || week - labelled < WEEKS_A_LABEL) return '';
    labelled = week;
    return month;
  });
}
