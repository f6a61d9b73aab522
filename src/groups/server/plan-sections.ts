import type { RelayGroup } from '../types.ts';
import { isVelkChannelArchived, velkChannelType } from '../model/velk-channels.ts';

/** The channels of a workspace as listed in its column. */
export interface WorkspaceSections {
  readonly streams: readonly RelayGroup[];
  readonly forums: readonly RelayGroup[];
  readonly conversations: readonly RelayGroup[];
  readonly archived: readonly RelayGroup[];
}

/** `hiddenConversations`: those that the member has removed from the list. */
export function planSections(
  groups: readonly RelayGroup[],
  hiddenConversations: ReadonlySet<string>,
): WorkspaceSections {
  const archived = groups.filter(({ event }) => isVelkChannelArchived(event));
  const present = groups.filter(({ event }) => !isVelkChannelArchived(event));
  const typeOf = ({ event }: RelayGroup) => velkChannelType(event);
  return {
    streams: present.filter((group) => typeOf(group) !== 'dm' && typeOf(group) !== 'forum'),
    forums: present.filter((group) => typeOf(group) === 'forum'),
    conversations: present.filter((group) => typeOf(group) === 'dm' && !hiddenConversations.has(group.id)),
    archived,
  };
}
