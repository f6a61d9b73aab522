import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import type { ApplyReason } from './types.ts';

/** Reasons for declining an application. */
export const APPLY_REASON_MESSAGES = messageDescriptorMap({
  short: { id: 'apply.reason.short', defaultMessage: 'Answers are too short' },
  offtopic: { id: 'apply.reason.offtopic', defaultMessage: "Doesn't look like interest in the community" },
  rules: { id: 'apply.reason.rules', defaultMessage: 'Breaks the rules' },
  other: { id: 'apply.reason.other', defaultMessage: 'Other reason' },
});

/** Reasons from later versions are shown as "other". */
export const reasonMessage = (reason: string) =>
  Object.hasOwn(APPLY_REASON_MESSAGES, reason)
    ? APPLY_REASON_MESSAGES[reason as ApplyReason]
    : APPLY_REASON_MESSAGES.other;
