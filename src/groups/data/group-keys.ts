// Keys of the query cache. Whoever changes a group has all that begins with them read again.

/** The events that say what a group is and who belongs to it. */
export const groupKey = (relay = '', groupId = '') => ['nip29', 'group', relay, groupId] as const;
/** The groups of a relay, for each account. */
export const relayGroupsKey = (relay = '') => ['nip29', 'groups', relay] as const;
/** Whether an account was let in or removed last. */
export const membershipKey = (relay = '', groupId = '') => ['nip29', 'membership', relay, groupId] as const;
export const calendarKey = (relay: string, groupId: string) => ['nip29', 'calendar', relay, groupId] as const;
export const rsvpsKey = (relay: string, groupId: string) => ['nip29', 'rsvps', relay, groupId] as const;
