/*
 * Adds 49 communities before the page arrives, then counts logins at each reload. The limit is one
 * login for each channel.
 */
import { CHANNELS } from '../../network/seed-conversation.ts';
import { arrive } from '../chat.ts';
import { joinCommunities, loginsBeforeChat } from '../joined-communities.ts';

await joinCommunities('jules', 49);
const page = await arrive('jules');

export default {
  name: 'logins of a reload with 50 communities up to that of the open channel',
  figures: 'counts',
  peer: 'channels in its community',
  atMost: 1,
  ours: () => loginsBeforeChat(page),
  theirs: () => CHANNELS.length,
};
