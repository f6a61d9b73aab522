// What the timeline says when somebody changes how long messages stay.
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { communityDurationLabel, formatDisappearingDuration } from './duration-texts.ts';

const DM_NOTICES = messageDescriptorMap({
  youOff: { id: 'nip17Disappearing.notice.youOff', defaultMessage: 'You turned off disappearing messages.' },
  otherOff: { id: 'nip17Disappearing.notice.otherOff', defaultMessage: '{name} turned off disappearing messages.' },
  youSet: { id: 'nip17Disappearing.notice.youSet', defaultMessage: 'You set disappearing messages to {duration}.' },
  otherSet: {
    id: 'nip17Disappearing.notice.otherSet',
    defaultMessage: '{name} set disappearing messages to {duration}.',
  },
});

const COMMUNITY_NOTICES: typeof DM_NOTICES = messageDescriptorMap({
  youOff: { id: 'tavrineDisappearing.notice.offByMe', defaultMessage: 'You turned off disappearing messages.' },
  otherOff: { id: 'tavrineDisappearing.notice.off', defaultMessage: '{name} turned off disappearing messages.' },
  youSet: { id: 'tavrineDisappearing.notice.setByMe', defaultMessage: 'You set disappearing messages to {duration}.' },
  otherSet: {
    id: 'tavrineDisappearing.notice.set',
    defaultMessage: '{name} set disappearing messages to {duration}.',
  },
});

export const dmTimerNoticeText = (seconds: number, byMe: boolean, name: string): string =>
  noticeText(DM_NOTICES, seconds, byMe, name, formatDisappearingDuration);

export const communityTimerNoticeText = (seconds: number, byMe: boolean, name: string): string =>
  noticeText(COMMUNITY_NOTICES, seconds, byMe, name, communityDurationLabel);

function noticeText(
  notices: typeof DM_NOTICES,
  seconds: number,
  byMe: boolean,
  name: string,
  format: (seconds: number) => string,
): string {
  if (seconds <= 0) return translate(byMe ? notices.youOff : notices.otherOff, { name });
  return translate(byMe ? notices.youSet : notices.otherSet, { name, duration: format(seconds) });
}
