// Keys of the query cache. To refresh a group after a change, invalidate all queries with these prefixes.
import type { RelayUrl } from '#src/core/contracts/ids.ts';

/** The events with a group's metadata, members and roles. */
export const groupKey = (relay = '', groupId = '') => ['nip29', 'group', relay, groupId] as const;
/** The groups of a relay, followed by the account. */
export const relayGroupsKey = (relay = '') => ['nip29', 'groups', relay] as const;
/** The account's last admission to a group or removal from it. */
export const membershipKey = (relay = '', groupId = '') => ['nip29', 'membership', relay, groupId] as const;
export const calendarKey = (relay: RelayUrl, groupId: string) => ['nip29', 'calendar', relay, groupId] as const;
export const rsvpsKey = (relay: RelayUrl, groupId: string) => ['nip29', 'rsvps', relay, groupId] as const;
