import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { channelHistoryScope, channelScope } from '#src/core/names/wire-scopes.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { fetchChannelWraps } from '#src/community/view/reading/fetch-channel-wraps.ts';
import type { DialogMessageRef } from './dialog-entries.ts';
import type { FoldedDialog } from './fold-dialogs.ts';
import { type DialogSources, findDialogSources } from './load-dialog.ts';

const MAX_PAGES = 20;
const TIMEOUT_MS = 12_000;
const AROUND_SECS = 60;
const NOTHING: DialogSources = { known: new Map(), missing: [] };

export interface FoundSources extends DialogSources {
  readonly isLoading: boolean;
  readonly retry: () => void;
}

/** Finds the stored messages of a dialog. Missing ones are fetched from the relays once. */
export function useDialogSources({ anchors, messages }: Pick<FoldedDialog, 'anchors' | 'messages'>): FoundSources {
  const { channels, community } = useCommunityPage();
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  const isReadable = ({ source }: DialogMessageRef) => channels.some(({ idHex }) => idHex === source);
  const readable = { anchors: anchors.filter(isReadable), messages: messages.filter(isReadable) };
  const namesOf = (refs: readonly DialogMessageRef[]) => refs.map(({ id, source }) => `${source}:${id}`).join();
  const key = [community?.idHex ?? '', namesOf(readable.messages), namesOf(readable.anchors)];
  const storedKey = ['dialog-sources', ...key];
  const stored = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: storedKey,
    queryFn: ({ signal }) => (community ? findDialogSources(community.idHex, readable, signal) : NOTHING),
    enabled: community !== undefined,
    staleTime: Infinity,
    placeholderData: keepPreviousData,
    structuralSharing: sameSources,
  });
  const { known, missing } = stored.data ?? NOTHING;
  useWireScopes((scopes) => {
    const isNew = missing.some(
      ({ source }) => scopes.has(channelScope(source)) || scopes.has(channelHistoryScope(source)),
    );
    if (isNew) void queryClient.invalidateQueries({ queryKey: storedKey });
  });
  const fetched = useQuery({
    queryKey: ['dialog-history', ...key],
    queryFn: async ({ signal }) => {
      const limited = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]);
      const fetchFrom = async (channel: CommunityChannel) => {
        const missingHere = missing.filter(({ source }) => source === channel.idHex);
        if (!community || missingHere.length === 0) return;
        const range = { ...spanOf(missingHere), maxPages: MAX_PAGES, signal: limited };
        // If a relay fails, the user can try again.
        await fetchChannelWraps({ pool, community, channel }, range).catch(() => {});
      };
      await Promise.all(channels.map(fetchFrom));
      signal.throwIfAborted();
      await queryClient.invalidateQueries({ queryKey: storedKey });
      return true;
    },
    enabled: missing.length > 0 && !stored.isPlaceholderData,
    retry: false,
    staleTime: Infinity,
  });
  return {
    known,
    missing,
    isLoading: stored.isPending || fetched.isFetching,
    retry: () => void fetched.refetch(),
  };
}

/** The time span in which the messages were written. Empty unless all times are known. */
function spanOf(refs: readonly DialogMessageRef[]): { readonly since?: number; readonly until?: number } {
  const times = refs.map(({ at = 0 }) => at);
  if (times.some((secs) => secs <= 0)) return {};
  return { since: Math.max(0, Math.min(...times) - AROUND_SECS), until: Math.max(...times) + AROUND_SECS };
}

/**
 * Keeps the object while its content is unchanged, as a new one would make the conversation read its channels again.
 */
function sameSources(before: unknown, next: unknown): unknown {
  const text = (sources: unknown) =>
    sources ? JSON.stringify([[...(sources as DialogSources).known], (sources as DialogSources).missing]) : '';
  return text(before) === text(next) ? before : next;
}
