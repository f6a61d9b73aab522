import type { Rumor } from '#src/core/contracts/events.ts';
import { parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayMemberRole } from '../types.ts';
import { RELAY_MEMBERS_KIND } from './group-kinds.ts';

/** Relays list their members in two formats, with keys and roles in any case. */
export function parseRelayMembers({ kind, tags }: Pick<Rumor, 'kind' | 'tags'>): Map<Pubkey, RelayMemberRole> {
  const members = new Map<Pubkey, RelayMemberRole>();
  if (kind !== RELAY_MEMBERS_KIND) return members;
  for (const [name, key = '', ...fields] of tags) {
    if (name !== 'member' && name !== 'p') continue;
    const pubkey = parsePubkey(key.toLowerCase());
    const role = fields[name === 'p' ? 1 : 0]?.toLowerCase();
    if (pubkey && !members.has(pubkey)) members.set(pubkey, role === 'owner' || role === 'admin' ? role : 'member');
  }
  return members;
}
