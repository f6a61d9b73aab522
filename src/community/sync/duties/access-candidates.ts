import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import type { GuestbookStates } from '#src/community/protocol/guestbook/types.ts';
import type { ControlState } from '#src/community/protocol/types.ts';

const joined = new WeakMap<GuestbookStates, ReadonlySet<Pubkey>>();

/** Cached, because the duties ask for each of hundreds of channels. */
export function joinedMembers(members: GuestbookStates): ReadonlySet<Pubkey> {
  const known = joined.get(members);
  if (known) return known;
  const all = new Set([...members.values()].filter(({ state }) => state === 'join').map(({ pubkey }) => pubkey));
  joined.set(members, all);
  return all;
}

/** All members who may need a key: those who have joined, and those named in a grant or overwrite. */
export function accessCandidates({ banned, roster }: ControlState, members: GuestbookStates): Pubkey[] {
  const granted = roster.grants.map(({ member }) => member);
  const named = (roster.overwrites ?? []).flatMap(({ target }) =>
    target.kind === 'member' ? (target.id as Pubkey) : [],
  );
  return [...new Set([...joinedMembers(members), ...granted, ...named])]
    .filter((member) => isHex64(member) && !banned.has(member))
    .toSorted();
}

/** Like `accessCandidates`, for writer keys. Always includes the owner and this account. */
export const writerCandidates = (control: ControlState, members: GuestbookStates, me: Pubkey): Pubkey[] =>
  [...new Set([...accessCandidates(control, members), control.ownerHex, me])].toSorted();
