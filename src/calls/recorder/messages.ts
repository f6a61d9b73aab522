import { messageDescriptor } from '#src/i18n/message-descriptor.ts';

export const RECORDING_STOPPED = messageDescriptor({
  id: 'callRecorder.stoppedTitle',
  defaultMessage: 'Recording stopped',
});
export const YOU_REFUSE = messageDescriptor({
  id: 'callRecorder.youRefuse',
  defaultMessage: "You block recording, so you aren't in it.",
});
export const DONT_RECORD_ME = messageDescriptor({
  id: 'callRecorder.dontRecordMe',
  defaultMessage: "Don't record me",
});
