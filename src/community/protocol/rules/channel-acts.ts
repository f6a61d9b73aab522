// What members can be denied in single channels, beside seeing them.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { hasChannelPermission } from '../roster/may-send-in-channel.ts';
import { PERMISSIONS as P } from '../roster/permissions.ts';
import type { ControlState, PlainRumor } from '../types.ts';

export type ChannelAct = 'send' | 'reply' | 'attach' | 'react';

const PERMISSION_FOR: Readonly<Record<ChannelAct, bigint>> = {
  send: P.SEND_MESSAGES,
  reply: P.SEND_IN_THREADS,
  attach: P.ATTACH_FILES,
  react: P.ADD_REACTIONS,
};

/** Without ranked roles, everyone may do all of this. */
export const mayInChannel = (
  state: ControlState | undefined,
  channelId: ChannelId,
  member: Pubkey,
  act: ChannelAct,
): boolean =>
  state?.roster.everyone === undefined || hasChannelPermission(state, channelId, member, PERMISSION_FOR[act]);

/** What someone does by sending this. */
export function actsIn({ kind, tags }: Pick<PlainRumor, 'kind' | 'tags'>): readonly ChannelAct[] {
  if (kind === REACTION_KIND) return ['react'];
  if (kind !== CHAT_MESSAGE_KIND && kind !== COMMENT_KIND) return [];
  const acts: ChannelAct[] = ['send'];
  if (kind === COMMENT_KIND) acts.push('reply');
  if (tags.some(isUpload)) acts.push('attach');
  return acts;
}

/** Media that a text only links to have no hash. */
const isUpload = ([name, ...entries]: readonly string[]): boolean =>
  name === 'imeta' && entries.some((entry) => /^(x|ox|decryption-key) /.test(entry));
