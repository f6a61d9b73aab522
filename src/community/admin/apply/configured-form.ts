import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { CONFIGURED_RELAYS, DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import { CONFIGURED_APPLY_ADDRESS } from '#src/shell/routes/deployment-links.ts';
import { type ApplyFormAddress, parseApplyFormAddress } from './apply-form.ts';

/**
 * The form's address from the build settings; `undefined` if people can join without an application. Includes the site's
 * relays, because the community may have moved since the address was copied.
 */
export function configuredApplyForm(): ApplyFormAddress | undefined {
  const address = parseApplyFormAddress(CONFIGURED_APPLY_ADDRESS ?? '');
  if (!address) return undefined;
  const relays = normalizeRelayList([...address.relays, ...CONFIGURED_RELAYS]);
  return { ...address, relays: relays.length > 0 ? relays : DEFAULT_COMMUNITY_RELAYS };
}
