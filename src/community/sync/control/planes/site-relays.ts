// While a member was away, the site's own community may have moved to the relays that the site names now. Then the relays
// that the account knows show nothing, and the site's are read as well. Other communities aren't looked for there: these
// relays would learn who belongs to them.
import { sleep } from '#src/core/clock.ts';
import { isConfiguredCommunity } from '#src/core/config/build-config.ts';
import { CONFIGURED_RELAYS } from '#src/core/config/relays.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import type { ReadCommunity } from './plane-scope.ts';
import { isControlHidden, isControlShown, subscribePlaneStatus } from './plane-status.ts';

/** How long relays may take to show an entry before the community counts as lost. */
const PATIENCE_MS = 5_000;

/** The site's relays that the account doesn't use for the community yet. */
export const otherSiteRelays = ({ idHex, relays }: Pick<ReadCommunity, 'idHex' | 'relays'>): readonly RelayUrl[] =>
  isConfiguredCommunity(idHex) ? CONFIGURED_RELAYS.filter((url) => !relays.includes(url)) : [];

/**
 * The relays to read. Includes the site's until one of the community's own has shown an entry. Own ones that can't be
 * reached are left out then, because each request would wait for the next attempt to connect.
 */
export function relaysToRead(community: ReadCommunity): readonly RelayUrl[] {
  const others = otherSiteRelays(community);
  if (others.length === 0 || isControlShown(community)) return community.relays;
  return [...others, ...community.relays.filter((url) => !isRelayCoolingDown(url))];
}

/** Resolves to `false` as soon as one of the community's own relays has shown an entry. */
export async function isCommunityLost(community: ReadCommunity, signal?: AbortSignal): Promise<boolean> {
  const known = new AbortController();
  const check = () => {
    if (isControlShown(community) || isControlHidden(community)) known.abort();
  };
  const release = subscribePlaneStatus(check);
  check();
  await sleep(PATIENCE_MS, signal ? AbortSignal.any([known.signal, signal]) : known.signal);
  release();
  return !isControlShown(community);
}
