import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';

/** Texts shared by the timeline and the panes. */
export const GIT_TEXTS = messageDescriptorMap({
  issue: { id: 'gitTimeline.ticketType.issue', defaultMessage: 'Issue' },
  pullRequest: { id: 'gitTimeline.ticketType.pullRequest', defaultMessage: 'Pull request' },
  openTicket: { id: 'gitTimeline.openTicket', defaultMessage: 'Open {subject}' },
});
