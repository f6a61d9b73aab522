// The users that an account follows (NIP-02).
import type { Rumor } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { valuesOf } from '../own/list-tags.ts';
import { readList, type ListAccess } from '../own/read-list.ts';

export const FOLLOW_LIST_KIND = 3;
const READ_TIMEOUT_MS = 5_000;

export interface FollowListData {
  readonly event: Rumor | null;
  readonly pubkeys: readonly string[];
  /** Whether every relay has answered. */
  readonly wireReady: boolean;
}

export const followListPubkeys = (event: Rumor | null | undefined): string[] =>
  valuesOf(event?.tags ?? [], 'p').filter(isHex64);

export async function loadFollowList(access: ListAccess, signal?: AbortSignal): Promise<FollowListData> {
  const { newest, isComplete } = await readList(access, FOLLOW_LIST_KIND, {
    isShown: true,
    timeoutMs: READ_TIMEOUT_MS,
    signal,
  });
  return { event: newest ?? null, pubkeys: followListPubkeys(newest), wireReady: isComplete };
}
