// Reads the control entries and guestbooks of all joined communities. Finds what the live subscription has missed, and
// covers communities without one.
import type { QueryClient } from '@tanstack/react-query';
import { steadyMs } from '#src/core/clock.ts';
import type { CommunityId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { elapsedText, syncLog } from '#src/core/debug/sync-log.ts';
import { guestbookQueryKey } from '#src/core/names/query-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { isCurrentRoot, watchForReplacement } from '../wire/check-keys.ts';
import { invalidateControlQuery, RECENT_READ_MS } from './control-rumors.ts';
import { planeSweepRelays } from './planes/plane-floors.ts';
import { controlPlaneScope, guestbookPlaneScope, type PlaneScope } from './planes/plane-scope.ts';
import { readPlaneScopes } from './planes/read-plane-scopes.ts';

/** Number of relays to read in addition to those that need a complete read. */
const KNOWN_RELAYS = 2;

type Pool = Pick<RelayPool, 'relay'>;

/** The communities for which anything new was found. */
export interface SweepResult {
  readonly control: ReadonlySet<CommunityId>;
  readonly guestbook: ReadonlySet<CommunityId>;
}

/** The open community comes first and is read from all of its relays. Never rejects. */
export async function sweepControlPlanes(
  pool: Pool,
  queryClient: QueryClient,
  communities: readonly Community[],
  priorityIdHex?: string,
): Promise<SweepResult> {
  const control = new Set<CommunityId>();
  const guestbook = new Set<CommunityId>();
  if (communities.length === 0) return { control, guestbook };
  const startMs = steadyMs();
  syncLog('sweep', `control-plane sweep start: communities=${communities.length} community(ies)`);

  const replacements = new Map(communities.map((community) => [community, watchForReplacement(community)]));
  const scopesOf = (community: Community, relay: RelayUrl): PlaneScope[] => {
    const { idHex } = community;
    const onControl = () => {
      if (control.has(idHex)) return;
      control.add(idHex);
      void invalidateControlQuery(queryClient, idHex);
    };
    const scopes = [
      { ...controlPlaneScope(community, relay, onControl), isOver: replacements.get(community)! },
      {
        ...guestbookPlaneScope(community, relay, () => {
          if (guestbook.has(idHex)) return;
          guestbook.add(idHex);
          void queryClient.invalidateQueries({ queryKey: guestbookQueryKey(idHex) });
        }),
        areKeysCurrent: () => isCurrentRoot(pool, community),
      },
    ];
    return scopes.map((scope) => ({ ...scope, maxAgeMs: RECENT_READ_MS }));
  };
  /** They wait for the key checks of their communities. */
  const guestbooks: Promise<unknown>[] = [];
  const read = async (
    group: readonly Community[],
    relaysOf: (community: Community) => Promise<readonly RelayUrl[]>,
  ) => {
    const batches = new Map<RelayUrl, PlaneScope[]>();
    for (const community of group) {
      for (const relay of await relaysOf(community)) {
        batches.set(relay, [...(batches.get(relay) ?? []), ...scopesOf(community, relay)]);
      }
    }
    const readPlane = (plane: PlaneScope['plane']) =>
      Array.from(batches, ([relay, scopes]) =>
        readPlaneScopes(
          pool,
          relay,
          scopes.filter((scope) => scope.plane === plane),
        ),
      );
    guestbooks.push(...readPlane('guestbook'));
    await Promise.allSettled(readPlane('control'));
  };
  const isFirst = ({ idHex }: Community) => idHex === priorityIdHex;
  await read(communities.filter(isFirst), async ({ relays }) => relays);
  await read(
    communities.filter((community) => !isFirst(community)),
    (community) => planeSweepRelays(community, KNOWN_RELAYS),
  );
  await Promise.allSettled(guestbooks);

  const found = `tavrineControlTouched=${control.size} guestbookTouched=${guestbook.size}`;
  syncLog('sweep', `control-plane sweep done in ${elapsedText(startMs)}: ${found}`);
  return { control, guestbook };
}
