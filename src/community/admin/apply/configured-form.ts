import { DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import { CONFIGURED_APPLY_ADDRESS } from '#src/shell/routes/deployment-links.ts';
import { type ApplyFormAddress, parseApplyFormAddress } from './apply-form.ts';

/** The form's address from the build settings; `undefined` if people can join without an application. */
export function configuredApplyForm(): ApplyFormAddress | undefined {
  const address = parseApplyFormAddress(CONFIGURED_APPLY_ADDRESS ?? '');
  return address && { ...address, relays: address.relays.length > 0 ? address.relays : DEFAULT_COMMUNITY_RELAYS };
}
