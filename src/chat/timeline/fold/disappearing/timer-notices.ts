// What the timeline says when a person changes the lifetime of messages.
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { formatDisappearingDuration } from './duration-texts.ts';

export interface TimerNotices {
  readonly youOff: MessageDescriptor;
  readonly otherOff: MessageDescriptor;
  readonly youSet: MessageDescriptor;
  readonly otherSet: MessageDescriptor;
}

const NOTICES: TimerNotices = messageDescriptorMap({
  youOff: { id: 'nip17Disappearing.notice.youOff', defaultMessage: 'You turned off disappearing messages.' },
  otherOff: { id: 'nip17Disappearing.notice.otherOff', defaultMessage: '{name} turned off disappearing messages.' },
  youSet: { id: 'nip17Disappearing.notice.youSet', defaultMessage: 'You set disappearing messages to {duration}.' },
  otherSet: {
    id: 'nip17Disappearing.notice.otherSet',
    defaultMessage: '{name} set disappearing messages to {duration}.',
  },
});

/** A conversation can pass its own wording. */
export function timerNoticeText(
  seconds: number,
  byMe: boolean,
  name: string,
  notices = NOTICES,
  format = formatDisappearingDuration,
): string {
  if (seconds <= 0) return translate(byMe ? notices.youOff : notices.otherOff, { name });
  return translate(byMe ? notices.youSet : notices.otherSet, { name, duration: format(seconds) });
}
