import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { translate } from '#src/i18n/translate.ts';
import {
  canReadChannelHistory,
  canViewChannel,
  type RoleOverlay,
} from '#src/community/protocol/rules/channel-access.ts';
import type { Hex64, Roster } from '#src/community/protocol/types.ts';

const ROLES_LOADING = {
  id: 'tavrineChannelAccess.rolesLoading',
  defaultMessage: "Still loading this community's roles; try again in a moment.",
};

/** The intended recipient of keys. Anyone can use a link, so links contain no keys of private channels. */
export type ChannelAccess =
  | { readonly kind: 'link' }
  | {
      readonly kind: 'member';
      /** `undefined` while loading. */
      readonly roster?: Roster | undefined;
      readonly owner: Pubkey;
      readonly member: Pubkey;
      readonly overlay?: RoleOverlay;
    };

export interface ChannelChoice {
  readonly exclude?: ReadonlySet<Hex64>;
  readonly only?: ReadonlySet<Hex64>;
}

/** The private channels whose keys the member may get: those that the member may see and read from the beginning. */
export function channelsVisibleTo<Channel extends { readonly id: Uint8Array }>(
  channels: readonly Channel[],
  access: ChannelAccess,
  { exclude, only }: ChannelChoice = {},
): readonly Channel[] {
  if (channels.length === 0 || access.kind === 'link') return [];
  const { member, overlay, owner, roster } = access;
  if (!roster) throw new Error(translate(ROLES_LOADING));
  return channels.filter(({ id }) => {
    const channelId = bytesToHex(id) as ChannelId;
    if (exclude?.has(channelId) || only?.has(channelId) === false) return false;
    return (
      canViewChannel(roster, owner, member, channelId, overlay) &&
      canReadChannelHistory(roster, owner, member, channelId, overlay)
    );
  });
}
