// Fetches the access tokens for call rooms: from voice brokers for a community, from the relay for a relay group.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { useQuery } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { bytesToBase64 } from '#src/core/base64.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { relayToHttpUrl } from '#src/core/config/relay-url.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { HTTP_AUTH_KIND } from '#src/core/nostr/kinds.ts';
import { isForbiddenRelay } from '#src/core/relay/strange-relays.ts';
import { isRecord } from '#src/core/shapes.ts';
import {
  defaultVoiceBrokers,
  firstReachable,
  requestVoiceTokenFromAny,
  voiceBrokerCandidates,
  type VoiceToken,
  within,
} from '#src/core/voice/brokers.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import type { BrokerOrigin } from '../types.ts';

const MESSAGES = messageDescriptorMap({
  tokenFailed: { id: 'useLivekit.tokenFailed', defaultMessage: 'LiveKit token request failed: HTTP {status}' },
  noToken: {
    id: 'useLivekit.noToken',
    defaultMessage: 'The relay did not return a voice token (no LiveKit support?)',
  },
  notLoggedIn: { id: 'useLivekit.notLoggedIn', defaultMessage: 'Not logged in' },
});

/** Prefix of the queries that check whether a broker can be reached. */
export const VOICE_BROKERS_KEY = ['tavrine', 'av-broker'];
const PLACE = '/.well-known/nip29/livekit';
const PROBE_TIMEOUT_MS = 5_000;
const TOKEN_TIMEOUT_MS = 8_000;

/** A token admits a device once, so each call requests its own and keeps it until the end. */
const TOKEN_OPTIONS = {
  networkMode: 'always',
  retry: 1,
  staleTime: Number.POSITIVE_INFINITY,
  refetchOnMount: false,
  refetchOnWindowFocus: false,
  refetchOnReconnect: false,
} as const;

/** Finds the broker at which the members of this channel meet, before anybody joins. */
export function useVoiceBroker(channel: CommunityChannel | undefined, communityBrokers: readonly BrokerOrigin[] = []) {
  const candidates = channel
    ? voiceBrokerCandidates(channel.voice.room.pk, defaultVoiceBrokers(), communityBrokers)
    : [];
  return useQuery({
    queryKey: [...VOICE_BROKERS_KEY, candidates.join()],
    // The query cache doesn't accept `undefined`.
    queryFn: async ({ signal }) => (await firstReachable(candidates, signal)) ?? null,
    enabled: channel !== undefined,
    staleTime: 60_000,
    networkMode: 'always',
  });
}

export function useVoiceToken(
  channel: CommunityChannel | undefined,
  broker: BrokerOrigin | undefined,
  isEnabled: boolean,
  fallbacks: readonly BrokerOrigin[] = [],
) {
  const room = channel?.voice.room;
  return useQuery({
    ...TOKEN_OPTIONS,
    queryKey: ['tavrine', 'av-token', channel?.idHex, room?.pk, broker],
    queryFn: async (): Promise<VoiceToken> => {
      if (!room) throw new Error(translate(MESSAGES.noToken));
      return requestVoiceTokenFromAny([broker, ...fallbacks], room);
    },
    enabled: isEnabled && room !== undefined && broker !== undefined,
    gcTime: 0,
  });
}

/** Whether the relay has a media server for its groups. */
export const useRelayLivekitSupport = (relayUrl: string | undefined) =>
  useQuery({
    queryKey: ['nip29', 'livekit-support', relayUrl],
    queryFn: async ({ signal }) =>
      !isForbiddenRelay(relayUrl ?? '') &&
      fetch(relayToHttpUrl(relayUrl ?? '') + PLACE, { signal: within(PROBE_TIMEOUT_MS, signal) }).then(
        ({ status }) => status === 204,
        () => false,
      ),
    enabled: Boolean(relayUrl),
    staleTime: 300_000,
    networkMode: 'always',
  });

export interface RelayToken {
  readonly token: string;
  readonly url: string;
}

async function requestRelayLivekitToken(relayUrl: string, groupId: string, signer: Signer): Promise<RelayToken> {
  const url = `${relayToHttpUrl(relayUrl)}${PLACE}/${groupId.replace(/[/?#\s]/g, encodeURIComponent)}`;
  const tags = [
    ['u', url],
    ['method', 'GET'],
  ];
  const proof = await signer.signEvent({ kind: HTTP_AUTH_KIND, content: '', tags, created_at: nowSeconds() });
  const response = await fetch(url, {
    headers: { Authorization: `Nostr ${bytesToBase64(utf8ToBytes(JSON.stringify(proof)))}` },
    signal: AbortSignal.timeout(TOKEN_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error(translate(MESSAGES.tokenFailed, { status: String(response.status) }));
  if (!response.headers.get('content-type')?.includes('json')) throw new Error(translate(MESSAGES.noToken));
  const body: unknown = await response.json();
  const textOf = (...names: readonly string[]): string | undefined =>
    names
      .map((name) => (isRecord(body) ? body[name] : undefined))
      .find((value): value is string => typeof value === 'string' && value !== '');
  const [token, server] = [textOf('participant_token', 'token'), textOf('server_url', 'url')];
  if (!token || !server) throw new Error('LiveKit token response missing token or url');
  return { token, url: server };
}

export function useRelayLivekitToken(relayUrl: string, groupId: string, isEnabled: boolean) {
  const { user } = useCurrentUser();
  return useQuery({
    ...TOKEN_OPTIONS,
    queryKey: ['nip29', 'livekit-token', relayUrl, groupId, user?.pubkey],
    queryFn: async () => {
      if (!user) throw new Error(translate(MESSAGES.notLoggedIn));
      return requestRelayLivekitToken(relayUrl, groupId, user.signer);
    },
    enabled: isEnabled && user !== undefined,
    gcTime: Number.POSITIVE_INFINITY,
  });
}
