import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

const AHEAD = messageDescriptorMap({
  aMinute: { id: 'timeTravelers.ahead.aMinute', defaultMessage: 'a minute' },
  minutes: {
    id: 'timeTravelers.ahead.minutes',
    defaultMessage: '{count, plural, one {# minute} other {# minutes}}',
  },
  hours: { id: 'timeTravelers.ahead.hours', defaultMessage: '{count, plural, one {# hour} other {# hours}}' },
  days: { id: 'timeTravelers.ahead.days', defaultMessage: '{count, plural, one {# day} other {# days}}' },
});
const RANKS = messageDescriptorMap({
  slightlyAhead: { id: 'timeTravelers.rank.slightlyAhead', defaultMessage: 'Slightly ahead of schedule' },
  chronoDrifter: { id: 'timeTravelers.rank.chronoDrifter', defaultMessage: 'Chrono-drifter' },
  temporalTourist: { id: 'timeTravelers.rank.temporalTourist', defaultMessage: 'Temporal tourist' },
  certified: { id: 'timeTravelers.rank.certified', defaultMessage: 'Certified time traveler' },
  escaped: { id: 'timeTravelers.rank.escaped', defaultMessage: 'Escaped the timeline' },
});
const RANK_BELOW_MINUTES: readonly (readonly [minutes: number, rank: MessageDescriptor])[] = [
  [10, RANKS.slightlyAhead],
  [60, RANKS.chronoDrifter],
  [1_440, RANKS.temporalTourist],
  [10_080, RANKS.certified],
];

export function formatAheadDuration(ms: number): string {
  const seconds = Math.round(ms / 1000);
  if (seconds < 90) return translate(AHEAD.aMinute);
  const minutes = Math.round(seconds / 60);
  if (minutes < 90) return translate(AHEAD.minutes, { count: minutes });
  const hours = Math.round(minutes / 60);
  if (hours < 36) return translate(AHEAD.hours, { count: hours });
  return translate(AHEAD.days, { count: Math.round(hours / 24) });
}

export const timeTravelerRank = (ms: number): string =>
  translate(RANK_BELOW_MINUTES.find(([minutes]) => ms / 60_000 < minutes)?.[1] ?? RANKS.escaped);
