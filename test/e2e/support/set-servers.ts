import { inject } from 'vitest';
import { GROUP_LIST_KIND } from '#src/accounts/lists/groups/group-list.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { memberNamed, type MemberName } from '../../network/seed-members.ts';
import { publish } from './publish.ts';

/** Replaces the member's list of servers. Servers that it doesn't name don't learn who visits them. */
export async function setServers(name: MemberName, ...urls: readonly string[]): Promise<void> {
  const list = signServers(name, urls);
  await Promise.all(inject('network').relays.map((relay) => publish(relay, list)));
}

/** The same list for other relays. */
export function signServers(name: MemberName, urls: readonly string[]): NostrEvent {
  const tags = urls.map((url) => ['r', url]);
  return memberNamed(name).sign({ kind: GROUP_LIST_KIND, created_at: nowSeconds(), content: '', tags });
}
