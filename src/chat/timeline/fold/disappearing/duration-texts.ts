// The choices of how long messages stay, and how durations read.
import { nowSeconds } from '#src/core/clock.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

const MINUTE = 60;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const WEEK = 7 * DAY;

export interface DisappearingPreset {
  /** 0 for off. */
  readonly seconds: number;
  /** In the language of the moment. */
  readonly label: string;
}

const preset = (seconds: number, message: MessageDescriptor): DisappearingPreset => ({
  seconds,
  get label() {
    return translate(message);
  },
});

/** For private conversations. */
export const DM_DISAPPEARING_PRESETS: readonly DisappearingPreset[] = [
  preset(0, { id: 'nip17Disappearing.preset.off', defaultMessage: 'Off' }),
  preset(4 * WEEK, { id: 'nip17Disappearing.preset.fourWeeks', defaultMessage: '4 weeks' }),
  preset(WEEK, { id: 'nip17Disappearing.preset.oneWeek', defaultMessage: '1 week' }),
  preset(DAY, { id: 'nip17Disappearing.preset.oneDay', defaultMessage: '1 day' }),
  preset(8 * HOUR, { id: 'nip17Disappearing.preset.eightHours', defaultMessage: '8 hours' }),
  preset(HOUR, { id: 'nip17Disappearing.preset.oneHour', defaultMessage: '1 hour' }),
  preset(5 * MINUTE, { id: 'nip17Disappearing.preset.fiveMinutes', defaultMessage: '5 minutes' }),
  preset(30, { id: 'nip17Disappearing.preset.thirtySeconds', defaultMessage: '30 seconds' }),
];

/** For the channels of an encrypted community. */
export const TAVRINE_DISAPPEARING_PRESETS: readonly DisappearingPreset[] = [
  preset(0, { id: 'tavrineDisappearing.preset.off', defaultMessage: 'Off' }),
  preset(DAY, { id: 'tavrineDisappearing.preset.oneDay', defaultMessage: '1 day' }),
  preset(WEEK, { id: 'tavrineDisappearing.preset.oneWeek', defaultMessage: '1 week' }),
  preset(30 * DAY, { id: 'tavrineDisappearing.preset.thirtyDays', defaultMessage: '30 days' }),
  preset(90 * DAY, { id: 'tavrineDisappearing.preset.ninetyDays', defaultMessage: '90 days' }),
  preset(365 * DAY, { id: 'tavrineDisappearing.preset.oneYear', defaultMessage: '1 year' }),
];

export const DISAPPEARING_UNIT_MESSAGES = messageDescriptorMap({
  week: { id: 'nip17Disappearing.unit.week', defaultMessage: '{count, plural, one {# week} other {# weeks}}' },
  day: { id: 'nip17Disappearing.unit.day', defaultMessage: '{count, plural, one {# day} other {# days}}' },
  hour: { id: 'nip17Disappearing.unit.hour', defaultMessage: '{count, plural, one {# hour} other {# hours}}' },
  minute: { id: 'nip17Disappearing.unit.minute', defaultMessage: '{count, plural, one {# minute} other {# minutes}}' },
  second: { id: 'nip17Disappearing.unit.second', defaultMessage: '{count, plural, one {# second} other {# seconds}}' },
});

/** The largest first. */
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

/** Reads inside a sentence: "off", "1 week", "2 days 3 hours". Units below the second one are dropped. */
export function formatDisappearingDuration(seconds: number): string {
  if (seconds <= 0) return translate(DURATION.off);
  const label = presetLabel(DM_DISAPPEARING_PRESETS, seconds);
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

/** The same for the lifetime that a community has set. */
export const communityDurationLabel = (seconds: number): string =>
  (seconds > 0 ? presetLabel(TAVRINE_DISAPPEARING_PRESETS, seconds) : undefined) ?? formatDisappearingDuration(seconds);

const presetLabel = (presets: readonly DisappearingPreset[], seconds: number): string | undefined =>
  presets.find((choice) => choice.seconds === seconds)?.label;

/** Fits into the corner of a message: "3h". Both times are in unix seconds. */
export function formatTimeLeft(expiresAt: number, nowSecs = nowSeconds()): string {
  const left = expiresAt - nowSecs;
  if (left >= DAY) return translate(LEFT.days, { count: Math.ceil(left / DAY) });
  if (left >= HOUR) return translate(LEFT.hours, { count: Math.ceil(left / HOUR) });
  if (left >= MINUTE) return translate(LEFT.minutes, { count: Math.ceil(left / MINUTE) });
  return translate(LEFT.seconds, { count: Math.max(0, left) });
}
