// Builders for the guestbook entries of members and moderators.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { authorityTag } from '../authority.ts';
import { buildStreamRumor } from '../codec/build-stream-rumor.ts';
import {
  GUESTBOOK_KICK_KIND,
  GUESTBOOK_MEMBERSHIP_KIND,
  GUESTBOOK_NICKNAME_KIND,
  GUESTBOOK_SNAPSHOT_KIND,
  GUESTBOOK_TIMEOUT_KIND,
} from '../kinds.ts';
import type { EditionAuthority, Hex64, StreamRumor } from '../types.ts';
import type { InviteAttribution } from './types.ts';

const MEMBERS_PER_PART = 400;

export function buildJoinRumor(pubkey: Pubkey, ms: number, invite?: InviteAttribution): StreamRumor {
  const tags = invite && [['invite', invite.creator, invite.label ?? '']];
  return buildStreamRumor({ kind: GUESTBOOK_MEMBERSHIP_KIND, content: 'join', tags, pubkey, ms });
}

export const buildLeaveRumor = (pubkey: Pubkey, ms: number): StreamRumor =>
  buildStreamRumor({ kind: GUESTBOOK_MEMBERSHIP_KIND, content: 'leave', pubkey, ms });

export function buildKickRumor(author: Pubkey, member: Pubkey, ms: number, authority?: EditionAuthority): StreamRumor {
  const tags = [['p', member], ...citation(authority)];
  return buildStreamRumor({ kind: GUESTBOOK_KICK_KIND, content: '', tags, pubkey: author, ms });
}

/** The members who are carried over to a new root. Without members, there is still one, empty part. */
export function buildSnapshotRumors(
  author: Pubkey,
  members: readonly Pubkey[],
  snapshotId: Hex64,
  ms: number,
): StreamRumor[] {
  const count = Math.max(1, Math.ceil(members.length / MEMBERS_PER_PART));
  return Array.from({ length: count }, (_, index) =>
    buildStreamRumor({
      kind: GUESTBOOK_SNAPSHOT_KIND,
      content: JSON.stringify(members.slice(index * MEMBERS_PER_PART, (index + 1) * MEMBERS_PER_PART)),
      tags: [['snap', snapshotId, String(index + 1), String(count)]],
      pubkey: author,
      ms,
    }),
  );
}

/** `untilSecs` in the past ends a time-out. */
export function buildTimeoutRumor(
  author: Pubkey,
  member: Pubkey,
  untilSecs: number,
  ms: number,
  authority?: EditionAuthority,
): StreamRumor {
  const tags = [['p', member], ['until', String(untilSecs)], ...citation(authority)];
  return buildStreamRumor({ kind: GUESTBOOK_TIMEOUT_KIND, content: '', tags, pubkey: author, ms });
}

/** An empty nickname clears the previous one. Members need no authority to change their own. */
export function buildNicknameRumor(
  author: Pubkey,
  member: Pubkey,
  nick: string,
  ms: number,
  authority?: EditionAuthority,
): StreamRumor {
  const tags = [['p', member], ...citation(author === member ? undefined : authority)];
  return buildStreamRumor({ kind: GUESTBOOK_NICKNAME_KIND, content: nick, tags, pubkey: author, ms });
}

const citation = (authority: EditionAuthority | undefined): string[][] => (authority ? [authorityTag(authority)] : []);
