import { steadyMs, sleep } from '#src/core/clock.ts';
import { parseCommunityId, type Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveDissolvedStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { readDissolvedAt, writeDissolvedAt } from './dissolution.ts';
import { findDissolveMarker } from './find-dissolve-marker.ts';

const ANSWER_AGE_MS = 60_000;

const answers = new Map<string, { readonly atMs: number; readonly dissolvedMs: number | undefined }>();

/**
 * When the owner dissolved the community, in milliseconds; `undefined` if no relay confirms it in time. `isGuest`:
 * don't log in to the relays, because the user hasn't agreed to that. Relays that require it return nothing.
 */
export async function checkDissolved(
  pool: Pick<RelayPool, 'relay'>,
  {
    communityId,
    owner,
    relays,
  }: { readonly communityId: string; readonly owner: Pubkey; readonly relays: readonly string[] },
  { budgetMs = 4_000, isGuest = false }: { readonly budgetMs?: number; readonly isGuest?: boolean } = {},
): Promise<number | undefined> {
  const idHex = parseCommunityId(communityId);
  if (!idHex) return undefined;
  const knownMs = await readDissolvedAt(idHex);
  if (knownMs !== undefined) return knownMs;
  const distinct = [...new Set(relays)].toSorted();
  const name = [idHex, owner, isGuest, ...distinct].join('|');
  const answer = answers.get(name);
  if (answer && steadyMs() - answer.atMs < ANSWER_AGE_MS) return answer.dissolvedMs;

  if (!isGuest && distinct.length > 0) registerStreamAuthKeys([deriveDissolvedStreamKey(parseHex32(idHex))], distinct);
  let hasAnswer = false;
  const probes = distinct.map(async (relay) => {
    const marker = await findDissolveMarker(pool, relay, idHex, owner);
    hasAnswer = true;
    if (!marker) throw new Error('no marker');
    return marker.ms;
  });
  const controller = new AbortController();
  const found = Promise.any(probes).catch(() => undefined);
  const dissolvedMs = await Promise.race([found, sleep(budgetMs, controller.signal).then(() => undefined)]);
  controller.abort();
  if (dissolvedMs !== undefined) await writeDissolvedAt(idHex, dissolvedMs);
  if (hasAnswer) answers.set(name, { atMs: steadyMs(), dissolvedMs });
  return dissolvedMs;
}
