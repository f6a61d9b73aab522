// The selectable lifetimes of disappearing messages, and durations as text.
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

const MINUTE = 60;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const WEEK = 7 * DAY;

export interface DisappearingPreset {
  /** 0 means off. */
  readonly seconds: number;
  /** In the current language. */
  readonly label: string;
}

export const disappearingPreset = (seconds: number, message: MessageDescriptor): DisappearingPreset => ({
  seconds,
  get label() {
    return translate(message);
  },
});

/** For direct messages. */
export const DM_DISAPPEARING_PRESETS: readonly DisappearingPreset[] = [
  disappearingPreset(0, { id: 'nip17Disappearing.preset.off', defaultMessage: 'Off' }),
  disappearingPreset(4 * WEEK, { id: 'nip17Disappearing.preset.fourWeeks', defaultMessage: '4 weeks' }),
  disappearingPreset(WEEK, { id: 'nip17Disappearing.preset.oneWeek', defaultMessage: '1 week' }),
  disappearingPreset(DAY, { id: 'nip17Disappearing.preset.oneDay', defaultMessage: '1 day' }),
  disappearingPreset(8 * HOUR, { id: 'nip17Disappearing.preset.eightHours', defaultMessage: '8 hours' }),
  disappearingPreset(HOUR, { id: 'nip17Disappearing.preset.oneHour', defaultMessage: '1 hour' }),
  disappearingPreset(5 * MINUTE, { id: 'nip17Disappearing.preset.fiveMinutes', defaultMessage: '5 minutes' }),
  disappearingPreset(30, { id: 'nip17Disappearing.preset.thirtySeconds', defaultMessage: '30 seconds' }),
];

const DISAPPEARING_UNIT_MESSAGES = messageDescriptorMap({
  week: { id: 'nip17Disappearing.unit.week', defaultMessage: '{count, plural, one {# week} other {# weeks}}' },
  day: { id: 'nip17Disappearing.unit.day', defaultMessage: '{count, plural, one {# day} other {# days}}' },
  hour: { id: 'nip17Disappearing.unit.hour', defaultMessage: '{count, plural, one {# hour} other {# hours}}' },
  minute: { id: 'nip17Disappearing.unit.minute', defaultMessage: '{count, plural, one {# minute} other {# minutes}}' },
  second: { id: 'nip17Disappearing.unit.second', defaultMessage: '{count, plural, one {# second} other {# seconds}}' },
});

/** Largest first. */
const UNITS = [
  ['week', WEEK],
  ['day', DAY],
  ['hour', HOUR],
  ['minute', MINUTE],
  ['second', 1],
] as const;

const DURATION = messageDescriptorMap({
  off: { id: 'nip17Disappearing.off', defaultMessage: 'off' },
  twoUnits: { id: 'nip17Disappearing.twoUnits', defaultMessage: '{first} {second}' },
});

const LEFT = messageDescriptorMap({
  days: { id: 'nip17Disappearing.left.days', defaultMessage: '{count}d' },
  hours: { id: 'nip17Disappearing.left.hours', defaultMessage: '{count}h' },
  minutes: { id: 'nip17Disappearing.left.minutes', defaultMessage: '{count}m' },
  seconds: { id: 'nip17Disappearing.left.seconds', defaultMessage: '{count}s' },
});

/** A duration for use within a sentence: "off", "1 week", "2 days 3 hours". Only the two largest units are shown. */
export function formatDisappearingDuration(seconds: number): string {
  if (seconds <= 0) return translate(DURATION.off);
  const label = DM_DISAPPEARING_PRESETS.find((choice) => choice.seconds === seconds)?.label;
  if (label !== undefined) return label;

  let rest = Math.floor(seconds);
  const parts: string[] = [];
  for (const [unit, length] of UNITS) {
    const count = Math.floor(rest / length);
    if (count > 0) parts.push(translate(DISAPPEARING_UNIT_MESSAGES[unit], { count }));
    rest -= count * length;
  }
  const [first = '', second] = parts;
  return second === undefined ? first : translate(DURATION.twoUnits, { first, second });
}

/** A short text for the corner of a message: "3h". Both times are in Unix seconds. */
export function formatTimeLeft(expiresAt: number, nowSecs: number): string {
  const left = expiresAt - nowSecs;
  if (left >= DAY) return translate(LEFT.days, { count: Math.ceil(left / DAY) });
  if (left >= HOUR) return translate(LEFT.hours, { count: Math.ceil(left / HOUR) });
  if (left >= MINUTE) return translate(LEFT.minutes, { count: Math.ceil(left / MINUTE) });
  return translate(LEFT.seconds, { count: Math.max(0, left) });
}
