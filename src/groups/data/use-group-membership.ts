import { useQueryClient } from '@tanstack/react-query';
import { useContext, useEffect } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import {
  GROUP_MEMBERS_KIND,
  JOIN_GROUP_KIND,
  JOIN_RELAY_KIND,
  LEAVE_GROUP_KIND,
  PUT_USER_KIND,
  RELAY_INVITE_KIND,
  REMOVE_USER_KIND,
} from '../model/group-kinds.ts';
import { newestOf } from '../model/newest-by.ts';
import { groupKey, membershipKey, relayGroupsKey } from './group-keys.ts';
import { useGroupWrite } from './use-group-write.ts';
import { useRelayEvents } from './use-relay-events.ts';

const CLAIM_TIMEOUT_MS = 6_000;
const JOIN_TIMEOUT_MS = 8_000;

export interface Nip29Membership {
  readonly isMember: boolean;
  /** Whether the relay has removed the account from the group and nobody has added it again. */
  readonly wasRemoved: boolean;
  readonly isLoading: boolean;
}

/** Whether the signed-in account was added to a group and not removed since. */
export function useNip29Membership(relayUrl: RelayUrl | undefined, groupId: string | undefined): Nip29Membership {
  const me = useContext(CurrentUserContext).user?.pubkey;
  const { data: changes = [], isLoading } = useRelayEvents({
    queryKey: [...membershipKey(relayUrl, groupId), me],
    relay: relayUrl,
    filter:
      me && groupId ? { kinds: [PUT_USER_KIND, REMOVE_USER_KIND], '#h': [groupId], '#p': [me], limit: 10 } : undefined,
    freshMs: 15_000,
    refetchMs: 30_000,
  });
  const last = newestOf(changes);
  const wasRemoved = last?.kind === REMOVE_USER_KIND;
  useForgottenMembers(relayUrl, groupId, wasRemoved ? last.created_at : undefined);
  return { isMember: last?.kind === PUT_USER_KIND, wasRemoved, isLoading };
}

/**
 * Relays don't tell outsiders who is in a private group. So after a removal, the last member list on the device is
 * outdated and must be deleted.
 */
function useForgottenMembers(
  relayUrl: RelayUrl | undefined,
  groupId: string | undefined,
  removedSecs: number | undefined,
): void {
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  useEffect(() => {
    if (!relayUrl || !groupId || removedSecs === undefined) return;
    const queryKey = groupKey(relayUrl, groupId);
    const isOutdated = ({ created_at, kind }: Rumor) => kind === GROUP_MEMBERS_KIND && created_at < removedSecs;
    const forget = async () => {
      const lists = { kinds: [GROUP_MEMBERS_KIND], '#d': [groupId], until: removedSecs - 1 };
      await (await eventStore).remove([lists], { relay: relayUrl });
      queryClient.setQueryData<readonly Rumor[]>(queryKey, (known) => known?.filter((event) => !isOutdated(event)));
      await queryClient.invalidateQueries({ queryKey });
    };
    forget().catch(() => {}); // The relay rejects their messages anyway.
  }, [eventStore, queryClient, relayUrl, groupId, removedSecs]);
}

export interface JoinRequest {
  /** The code of an invite. */
  readonly code?: string | undefined;
  readonly reason?: string | undefined;
}

/** Requests to join a group. Rejects with the relay's reason. */
export function useJoinNip29Group(relayUrl: RelayUrl, groupId: string): (request: JoinRequest) => Promise<void> {
  const write = useGroupWrite(relayUrl);
  const joinRelay = useNip43JoinRequest();
  const queryClient = useQueryClient();
  return async ({ code, reason }) => {
    await joinRelay({ relayUrl, claim: code });
    const tags = [['h', groupId], ...(code ? [['code', code]] : [])];
    try {
      await write({ kind: JOIN_GROUP_KIND, content: reason, tags });
    } catch (error) {
      if (!saysAlready(error)) throw error;
    }
    await Promise.all(
      [membershipKey, groupKey].map((keyOf) => queryClient.invalidateQueries({ queryKey: keyOf(relayUrl, groupId) })),
    );
  };
}

/** Members who ask to join get this error, but already have what they want. */
const saysAlready = (error: unknown): boolean => error instanceof Error && /already/i.test(error.message);

export function useLeaveNip29Group(relayUrl: RelayUrl, groupId: string): () => Promise<void> {
  const write = useGroupWrite(relayUrl);
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  return async () => {
    await write({ kind: LEAVE_GROUP_KIND, tags: [['h', groupId]] });
    const description = [{ kinds: [GROUP_METADATA_KIND], '#d': [groupId] }];
    await eventStore.then((store) => store.remove(description, { relay: relayUrl })).catch(() => {}); // Only a cache.
    const changed = [membershipKey(relayUrl, groupId), groupKey(relayUrl, groupId), relayGroupsKey(relayUrl)];
    await Promise.all(changed.map((queryKey) => queryClient.invalidateQueries({ queryKey })));
  };
}

/** Requests a code from the relay that lets others join it; undefined if it doesn't provide one. */
export function useNip43Claim(): (relayUrl: RelayUrl) => Promise<string | undefined> {
  const { nostr } = useNostr();
  return async (relayUrl) => {
    const [invite] = await nostr
      .relay(relayUrl)
      .query([{ kinds: [RELAY_INVITE_KIND], limit: 1 }], { timeoutMs: CLAIM_TIMEOUT_MS })
      .catch(() => []);
    return (invite && tagValue(invite.tags, 'claim')) || undefined;
  };
}

export interface RelayJoinRequest {
  readonly relayUrl: RelayUrl;
  readonly claim?: string | undefined;
}

/** Requests membership of the whole relay (NIP-43). Never rejects, because many relays don't support it. */
function useNip43JoinRequest(): (request: RelayJoinRequest) => Promise<void> {
  const { nostr } = useNostr();
  const { user } = useContext(CurrentUserContext);
  return async ({ claim, relayUrl }) => {
    if (!user) return;
    const tags = claim ? [['claim', claim]] : [];
    await user.signer
      .signEvent({ kind: JOIN_RELAY_KIND, content: '', tags, created_at: nowSeconds() })
      .then((event) => nostr.relay(relayUrl).event(event, { signal: AbortSignal.timeout(JOIN_TIMEOUT_MS) }))
      .catch(() => {});
  };
}
