import { inject } from 'vitest';
import { GROUP_LIST_KIND } from '#src/accounts/lists/groups/group-list.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { memberNamed, type MemberName } from '../../network/seed-members.ts';
import { publish } from './publish.ts';

/** Replaces the member's list of servers. Servers that it doesn't name don't learn who visits them. */
export async function setServers(name: MemberName, ...urls: readonly string[]): Promise<void> {
  const tags = urls.map((url) => ['r', url]);
  const list = memberNamed(name).sign({ kind: GROUP_LIST_KIND, created_at: nowSeconds(), content: '', tags });
  await Promise.all(inject('network').relays.map((relay) => publish(relay, list)));
}
