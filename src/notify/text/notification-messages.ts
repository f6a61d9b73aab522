import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';

/** Texts of all notifications, including those that the service worker and the phone apps show. */
export const NOTIFICATION_MESSAGES = messageDescriptorMap({
  reacted: { id: 'notification.reacted', defaultMessage: 'Reacted {emoji} to your message' },
  repliedInThreadWith: { id: 'notification.repliedInThreadWith', defaultMessage: 'Replied in thread: {text}' },
  repliedInThread: { id: 'notification.repliedInThread', defaultMessage: 'Replied in thread' },
  sentMedia: {
    id: 'notification.sentMedia',
    defaultMessage:
      '{kind, select, gif {Sent a GIF} image {Sent an image} video {Sent a video} voice {Sent a voice message} game {Sent a game} other {Sent a file}}',
  },
  sentFile: { id: 'notification.sentFile', defaultMessage: 'Sent a file' },
  sentDirectMessage: { id: 'notification.sentDirectMessage', defaultMessage: 'Sent you a direct message' },
  sentMessage: { id: 'notification.sentMessage', defaultMessage: 'Sent a message' },
  mentionedYou: { id: 'notification.mentionedYou', defaultMessage: '@you {text}' },
  attributed: { id: 'notification.attributed', defaultMessage: '{name}: {text}' },
  chat: { id: 'notification.chat', defaultMessage: 'Chat' },
  anonymous: { id: 'notification.anonymous', defaultMessage: 'Anonymous' },
  appName: { id: 'notification.appName', defaultMessage: 'OSTREL' },
  messagesSynced: { id: 'notification.messagesSynced', defaultMessage: 'Messages synced' },
  newMessage: { id: 'notification.newMessage', defaultMessage: 'New message' },
  newDirectMessage: { id: 'notification.newDirectMessage', defaultMessage: 'New direct message' },
  newCommunityMessage: { id: 'notification.newCommunityMessage', defaultMessage: 'New message in a community' },
  newChannelMessage: { id: 'notification.newChannelMessage', defaultMessage: 'New message in a channel' },
  someoneMentionedYou: { id: 'notification.someoneMentionedYou', defaultMessage: 'Someone mentioned you' },
  messageRequests: { id: 'notification.messageRequests', defaultMessage: 'Message requests' },
  messageRequest: { id: 'notification.messageRequest', defaultMessage: 'Message request' },
  newMessageRequest: {
    id: 'notification.newMessageRequest',
    defaultMessage: '{count, plural, one {You have a new message request} other {You have new message requests}}',
  },
  gitActivity: {
    id: 'notification.gitActivity',
    defaultMessage:
      '{name} {action, select, issue {opened an issue} pr {opened a pull request} comment {commented on a ticket} other {changed a ticket status}} in {repository}',
  },
  gitActivityFallback: {
    id: 'notification.gitActivityFallback',
    defaultMessage: 'New activity in the destination channel',
  },
  roomTitle: { id: 'notification.roomTitle', defaultMessage: '{community} / #{channel}' },
  channelTitle: { id: 'notification.channelTitle', defaultMessage: '#{channel}' },
});
