import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import type { IsGroupAdmin } from '../model/deleted-events.ts';
import { adminsIn } from '../model/group-state.ts';
import { useGroupEvents } from './use-group.ts';

/** Who may delete others' messages in this group. */
export const useGroupAdmins = (relayUrl: RelayUrl, groupId: string): IsGroupAdmin =>
  adminsIn(useGroupEvents(relayUrl, groupId).data ?? [], useRelayInfo(relayUrl).data);
