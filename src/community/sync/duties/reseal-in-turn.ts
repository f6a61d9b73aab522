import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { memberHasPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { ChannelKey, ControlState } from '#src/community/protocol/types.ts';
import { communityNow } from '../rekey/community-now.ts';
import { planReseals, resealChannels } from '../rekey/reseal-channels.ts';
import { waitForTurn } from './backstop-delay.ts';
import type { DutyContext } from './types.ts';

/**
 * Re-encrypts the metadata of private channels that still uses an older key, because the member who changed the key may
 * not have done so.
 */
export async function resealInTurn({ access, freshen, now, signal }: DutyContext): Promise<boolean> {
  const [view, me] = [now(), access.user.pubkey];
  if (!view) return false;
  const { community, control } = view;
  const { idHex } = community;
  const isManager = me === control.ownerHex || memberHasPermission(control.roster, me, PERMISSIONS.MANAGE_CHANNELS);
  const held = () =>
    (communityNow(access, idHex)?.privateChannels ?? []).filter(
      (channel) => me === control.ownerHex || !isUnproven(channel, control),
    );
  if (!isManager || planReseals(control, held()).length === 0) return true;
  await waitForTurn(control, me, signal);
  if (signal.aborted || !(await freshen())) return false;
  await resealChannels(access, community, now()?.control, held(), ({ id }) =>
    syncLog(
      'access',
      `${idHex.slice(0, 8)} #${bytesToHex(id).slice(0, 8)}: sealed the details again under the current key`,
    ),
  );
  return true;
}

/**
 * A key from an invite may be wrong, which can't be detected here. Members with the right key would then encrypt the
 * metadata again, and both would repeat this forever.
 */
function isUnproven({ epoch, id, priors }: ChannelKey, { channels }: ControlState): boolean {
  const isSealedNow = channels.get(bytesToHex(id) as ChannelId)?.sealed?.epoch === epoch;
  return isSealedNow && !priors.some((prior) => prior.epoch < epoch);
}
