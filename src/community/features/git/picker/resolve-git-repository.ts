import { GIT_INDEX_RELAY } from '#src/core/config/relays.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { GIT_REPOSITORY_KIND } from '#src/core/nostr/git-kinds.ts';
import { normalizeRelayHints } from '#src/core/nostr/repository-address.ts';
import { queryRelaySet } from '#src/core/relay/relay-set-query.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { type GitRepository, newestRepositories } from '../model/git-repository.ts';
import type { RepositoryPointer } from './parse-repository-input.ts';

const ERRORS = messageDescriptorMap({
  notFound: { id: 'gitRepositoryResolver.notFound', defaultMessage: 'Repository announcement not found.' },
  noRelays: {
    id: 'gitRepositoryResolver.noRelays',
    defaultMessage: 'Repository announcement has no usable activity relays.',
  },
});

const MAX_RELAYS = 10;
const TIMEOUT_MS = 8_000;
/** How long the other relays may take after the first answer. */
const GRACE_MS = 4_000;

export interface ResolvedRepository {
  readonly announcement: GitRepository;
  /** The relays with its activity, those from the owner's announcement first. */
  readonly relayHints: readonly RelayUrl[];
}

/** Finds the newest announcement. Rejects with a message for the user. */
export async function resolveGitRepository(
  { asGuest }: Pick<RelayPool, 'asGuest'>,
  { address, relayHints }: RepositoryPointer,
  signal?: AbortSignal,
): Promise<ResolvedRepository> {
  const { coordinate, identifier, owner } = address;
  const relays = [...relayHints.slice(0, MAX_RELAYS), ...(GIT_INDEX_RELAY ? [GIT_INDEX_RELAY] : [])];
  const guest = { relay: (url: string) => asGuest.relay(url), query: async () => [] };
  const filter = { kinds: [GIT_REPOSITORY_KIND], authors: [owner], '#d': [identifier] };
  const limits = AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), ...(signal ? [signal] : [])]);
  const { events } = await queryRelaySet(guest, relays, [filter], limits, { graceMs: GRACE_MS });
  const announcement = newestRepositories(events).get(coordinate);
  if (!announcement) throw new Error(translate(ERRORS.notFound));
  if (announcement.relays.length === 0) throw new Error(translate(ERRORS.noRelays));
  return { announcement, relayHints: normalizeRelayHints([...announcement.relays, ...relayHints]) };
}
