// All that it takes to write in a channel, to change it and to take it back. Nobody who reads needs any of it.
export * from './channel-writes.ts';
export { deleteChannelMessage } from './delete-channel-message.ts';
export { recoverPendingSends } from './recover-pending-sends.ts';
export { renewWrap } from './renew-wrap.ts';
export { retryChannelMessage } from './retry-channel-message.ts';
export { sendChannelMessage } from './send-channel-message.ts';
export { sendRateLimitNotice } from './send-rate-limit.ts';
