// For tests: the state of a new community, with the given changes.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ControlState } from '../types.ts';

export const controlStateWith = (changes: Partial<ControlState> & { readonly ownerHex: Pubkey }): ControlState => ({
  roster: { roles: [], grants: [] },
  channels: new Map(),
  banned: new Set(),
  bannedAt: new Map(),
  liveInviteLinks: new Set(),
  registriesByCreator: new Map(),
  pinLists: new Map(),
  signals: new Map(),
  heads: new Map(),
  headEditions: new Map(),
  incomplete: new Set(),
  ...changes,
});
