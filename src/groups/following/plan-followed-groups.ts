// Which groups of the joined servers the live subscription follows, and how closely.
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
  /** In muted groups only what names the reader counts. */
  readonly hasUnread: (server: FollowedServer) => Promise<boolean>;
  /** Only mentions were followed, so other messages are missing. */
  readonly onBack: (server: FollowedServer) => void;
}

/**
 * Somebody who has not looked at a server since the last news would gain nothing from more of them. Until they do, only
 * what names them is asked for.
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
      // Each account has messages of its own on the device.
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
