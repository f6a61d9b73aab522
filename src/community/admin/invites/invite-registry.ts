import { nowSeconds } from '#src/core/clock.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { buildInviteLinksEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { isRevocationMarker } from '#src/community/protocol/invites/bundle-events.ts';
import { liveLinkSigners } from '#src/community/protocol/invites/creator-invite-list.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { CreatorInviteList } from '#src/community/protocol/invites/types.ts';
import { inviteLinksEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { newestControlState } from '../community-access.ts';
import { readInviteCopy } from './creator-invite-copy.ts';
import { readNewestInvites } from './creator-invite-list.ts';
import type { InviteAccess } from './invite-access.ts';
import { newestLinkEvents } from './newest-link-events.ts';

/** Links that expire do so within this time. */
const LONGEST_EXPIRY_SECS = 30 * 86_400;

/**
 * Publishes which of the account's links are live. Without any live links, the community is closed to strangers. Never
 * rejects, because links work without this. Resolves to the number of links removed from the community's list.
 * `endsUnlisted`: also removes links that the account's list lacks, even if another device has just created them.
 */
export const updateInviteRegistry = (
  access: InviteAccess,
  change: (linkSigners: readonly Hex64[]) => readonly Hex64[],
  { endsUnlisted = false }: { readonly endsUnlisted?: boolean } = {},
): Promise<number> =>
  rewriteRegistry(access, async (registered) => {
    const links = [...new Set(change(registered))];
    const known = await listKnowing(access, links);
    const live = new Set(liveLinkSigners(links, known?.entries, access.community.idHex, nowSeconds()));
    const listed = signersIn(known);
    const unlisted = endsUnlisted ? [] : links.filter((link) => !live.has(link) && !listed.has(link));
    const kept = await findUsableLinks(access, unlisted);
    return links.filter((link) => live.has(link) || kept.has(link));
  });

/** Keeps all other links, whether or not the account's list has them. */
export const removeFromRegistry = (access: InviteAccess, ended: ReadonlySet<Hex64 | undefined>): Promise<number> =>
  rewriteRegistry(access, async (registered) => registered.filter((link) => !ended.has(link)));

async function rewriteRegistry(
  { community, pool, user }: InviteAccess,
  change: (linkSigners: readonly Hex64[]) => Promise<readonly Hex64[]>,
): Promise<number> {
  const { id, idHex } = community;
  try {
    return await runSerialByKey(idHex, async () => {
      const state = await newestControlState(community);
      const registered = state.registriesByCreator.get(user.pubkey) ?? [];
      const links = await change(registered);
      if (links.join() === registered.join()) return 0;
      const fields = nextEditionFields(state, id, user.pubkey, inviteLinksEntityId(id, parseHex32(user.pubkey)));
      const edition = buildInviteLinksEdition(id, user.pubkey, links, fields);
      await publishControlEdition(pool, community, user.signer, edition);
      return registered.filter((link) => !links.includes(link)).length;
    });
  } catch (error) {
    syncLog('invites', `registry of ${idHex.slice(0, 8)} not updated: ${String(error)}`);
    return 0;
  }
}

/**
 * Links that this device doesn't know may have been created on another one. Resolves to `undefined` if that can't be
 * checked at the moment.
 */
async function listKnowing(access: InviteAccess, signers: readonly Hex64[]): Promise<CreatorInviteList | undefined> {
  const { list } = await readInviteCopy(access.user.pubkey);
  const known = signersIn(list);
  return signers.every((signer) => known.has(signer)) ? list : readNewestInvites(access).catch(() => undefined);
}

const signersIn = (list: CreatorInviteList | undefined): ReadonlySet<Hex64 | undefined> =>
  new Set(list?.entries.map(({ url }) => parseInviteLink(url)?.linkSigner));

/**
 * Those of the links that may still work, although the account's list lacks them. Another device may have created them
 * without reaching the relays that this one reads. The list also lacks links that have expired, but these are old.
 */
async function findUsableLinks(access: InviteAccess, links: readonly Hex64[]): Promise<ReadonlySet<Hex64>> {
  const found = await newestLinkEvents(access, links).catch(() => undefined);
  if (!found) return new Set(links);
  const isUsable = (link: Hex64) => {
    const event = found.newest.get(link);
    return event
      ? !isRevocationMarker(event) && nowSeconds() - event.created_at < LONGEST_EXPIRY_SECS
      : !found.isComplete;
  };
  return new Set(links.filter(isUsable));
}
