// Decides which groups of the joined servers the live subscription follows, and how closely.
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { wireKeyForNip29Relay } from '#src/core/names/wire-scopes.ts';
import type { WireGroup } from '#src/core/wire/room-inputs.ts';
import {
  deferFromWire,
  endWireDeferral,
  isWireDeferred,
  isWireFocused,
  markWireFocusedQuietly,
  wireDeferralsReady,
} from '#src/core/wire/wire-focus.ts';

export interface FollowedServer {
  readonly relay: RelayUrl;
  readonly isVelk: boolean;
  readonly groupIds: readonly string[];
}

export interface FollowingReader {
  readonly self: Pubkey;
  /** In muted groups only mentions count. */
  readonly hasUnread: (server: FollowedServer) => Promise<boolean>;
  /**
   * Called for a server when all its messages are followed again. Those since the last visit are missing, because only
   * mentions were followed.
   */
  readonly onBack: (server: FollowedServer) => void;
}

/**
 * While the user hasn't looked at a server's unread messages, more of them are useless. Until they open it, only
 * mentions are requested.
 */
export async function planFollowedGroups(
  servers: readonly FollowedServer[],
  { hasUnread, onBack, self }: FollowingReader,
): Promise<readonly WireGroup[]> {
  await wireDeferralsReady();
  const planned = await Promise.all(
    servers.map(async (server): Promise<readonly WireGroup[]> => {
      const { groupIds, isVelk, relay } = server;
      const key = wireKeyForNip29Relay(relay);
      // Includes the account, because each account has its own messages on the device.
      const absence = `${key} ${self}`;
      const groups = groupIds.map((id) => ({ id, relay, velk: isVelk }));
      if (!isWireFocused(key) && (await hasUnread(server))) {
        deferFromWire(absence);
        return groups.map((group) => ({ ...group, onlyNaming: self }));
      }
      if (isWireDeferred(absence)) {
        markWireFocusedQuietly(key);
        endWireDeferral(absence);
        onBack(server);
      }
      return groups;
    }),
  );
  return planned.flat();
}
