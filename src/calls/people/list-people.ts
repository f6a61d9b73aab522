import type { Pubkey } from '#src/core/contracts/ids.ts';

/** The most people that a list names; the others are only counted. */
const MAX_LISTED = 50;

interface Known {
  readonly self: Pubkey | undefined;
  /** If undefined, everybody counts as one. */
  readonly members?: ReadonlySet<Pubkey> | undefined;
}

/**
 * The people to name: the user, then members, then the others in their given order. Anybody with a channel's key can open
 * any number of connections to its call under invented names, and those mustn't displace members.
 */
export function listPeople(participants: readonly Pubkey[], { members, self }: Known): readonly Pubkey[] {
  const isMember = (pubkey: Pubkey) => members?.has(pubkey) ?? true;
  const others = participants.filter((pubkey) => pubkey !== self);
  return [
    ...participants.filter((pubkey) => pubkey === self),
    ...others.filter(isMember).toSorted(),
    ...others.filter((pubkey) => !isMember(pubkey)),
  ].slice(0, MAX_LISTED);
}
