import { banListLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { buildBanListEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { lostBans } from '#src/community/protocol/fold/lost-bans.ts';
import { banListEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { foldKnownControl } from '../control/fold-control.ts';
import { loadControlEditions } from '../control/load-control-editions.ts';
import { publishControlEdition } from '../control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { nextEditionFields } from '../control/next-edition.ts';
import type { DutyContext } from './types.ts';

/** Publishes bans by this account again if they lost against a concurrent ban list. */
export async function restoreLostBans({ access: { pool, user }, now }: DutyContext): Promise<boolean> {
  const community = now()?.community;
  if (!community) return false;
  const { id, idHex } = community;
  const restore = async () => {
    const state = await foldKnownControl(community);
    if (!state || state.incomplete.size > 0) return;
    const editions = await loadControlEditions(idHex);
    const lost = lostBans(editions, state, id, user.pubkey);
    if (lost.length === 0) return;
    const fields = nextEditionFields(state, id, user.pubkey, banListEntityId(id));
    const edition = buildBanListEdition(id, [...state.banned, ...lost], fields);
    await publishControlEdition(pool, community, user.signer, edition);
  };
  await withTabLock(banListLock(idHex), () => runSerialByKey(idHex, restore));
  return true;
}
