// Labels for how long a community's messages are kept.
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import {
  disappearingPreset,
  formatDisappearingDuration,
  type DisappearingPreset,
} from '#src/chat/timeline/fold/disappearing/duration-texts.ts';
import { timerNoticeText, type TimerNotices } from '#src/chat/timeline/fold/disappearing/timer-notices.ts';

const DAY = 24 * 60 * 60;

export const TAVRINE_DISAPPEARING_PRESETS: readonly DisappearingPreset[] = [
  disappearingPreset(0, { id: 'tavrineDisappearing.preset.off', defaultMessage: 'Off' }),
  disappearingPreset(DAY, { id: 'tavrineDisappearing.preset.oneDay', defaultMessage: '1 day' }),
  disappearingPreset(7 * DAY, { id: 'tavrineDisappearing.preset.oneWeek', defaultMessage: '1 week' }),
  disappearingPreset(30 * DAY, { id: 'tavrineDisappearing.preset.thirtyDays', defaultMessage: '30 days' }),
  disappearingPreset(90 * DAY, { id: 'tavrineDisappearing.preset.ninetyDays', defaultMessage: '90 days' }),
  disappearingPreset(365 * DAY, { id: 'tavrineDisappearing.preset.oneYear', defaultMessage: '1 year' }),
];

const NOTICES: TimerNotices = messageDescriptorMap({
  youOff: { id: 'tavrineDisappearing.notice.offByMe', defaultMessage: 'You turned off disappearing messages.' },
  otherOff: { id: 'tavrineDisappearing.notice.off', defaultMessage: '{name} turned off disappearing messages.' },
  youSet: { id: 'tavrineDisappearing.notice.setByMe', defaultMessage: 'You set disappearing messages to {duration}.' },
  otherSet: {
    id: 'tavrineDisappearing.notice.set',
    defaultMessage: '{name} set disappearing messages to {duration}.',
  },
});

export function communityDurationLabel(seconds: number): string {
  const preset = TAVRINE_DISAPPEARING_PRESETS.find((choice) => choice.seconds > 0 && choice.seconds === seconds);
  return preset?.label ?? formatDisappearingDuration(seconds);
}

export const communityTimerNoticeText = (seconds: number, byMe: boolean, name: string): string =>
  timerNoticeText(seconds, byMe, name, NOTICES, communityDurationLabel);
