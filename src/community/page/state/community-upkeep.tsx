import { useNavigate } from '#src/shell/routes/router.tsx';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { useStaffKeyAdoption } from '#src/community/admin/roles/staff-key/use-staff-key-adoption.ts';
import { useFollowRelays } from '#src/community/admin/metadata/use-follow-relays.ts';
import { useInviteUpkeep } from '#src/community/admin/invites/use-invite-upkeep.ts';
import { useWriterAccessSync } from '#src/community/admin/presence/use-writer-access-sync.ts';
import { useSelfRemove } from '#src/community/moderation/standing/use-self-remove.ts';
import { useCarryOwnNickname } from '#src/community/admin/guestbook/use-carry-own-nickname.ts';
import { useOwnerBanKickSweep } from '#src/community/admin/guestbook/use-owner-ban-kick-sweep.ts';
import { useRestoreOwnJoin } from '#src/community/admin/guestbook/use-restore-own-join.ts';
import { useChannelRekeyWatch, useRootRekeyWatch } from '#src/community/admin/keys/use-key-watch.ts';
import { useAskDissolved } from '#src/community/sync/control/use-ask-dissolved.ts';
import { useLatestActivity } from './use-members.ts';

/** Only needed by staff, who answer applications. */
const ApplyUpkeep = lazyPart(
  'elsewhere',
  async () => (await import('#src/community/moderation/apply/apply-upkeep.tsx')).ApplyUpkeep,
);

const PulseRecorder = lazyPart(
  'page',
  async () => (await import('#src/community/features/pulse/records/pulse-recorder.tsx')).PulseRecorder,
);

const RootVoucher = lazyPart(
  'elsewhere',
  async () => (await import('#src/community/admin/invites/root-voucher.tsx')).RootVoucher,
);

const UnfinishedMoves = lazyPart(
  'elsewhere',
  async () => (await import('#src/community/admin/channels/unfinished-moves.ts')).UnfinishedMoves,
);

export interface CommunityUpkeepProps {
  readonly community: Community | undefined;
  readonly channels: readonly CommunityChannel[];
}

/**
 * Maintains the open community: follows it to new keys and relays, publishes missing guestbook entries after a new
 * root, as the owner also those about others, and checks whether the community still exists and the account is still a
 * member.
 */
export function CommunityUpkeep({ channels, community }: CommunityUpkeepProps) {
  useAskDissolved(community);
  useRootRekeyWatch(community, { isOpen: true });
  useChannelRekeyWatch(community, { isOpen: true });
  useFollowRelays(community);
  useCarryOwnNickname(community);
  useRestoreOwnJoin(community);
  useInviteUpkeep(community);
  useWriterAccessSync(community);
  useOwnerBanKickSweep(community, useLatestActivity(community, channels));
  useStaffKeyAdoption(community);
  const navigate = useNavigate();
  useSelfRemove(community, () => void navigate('/'));
  return (
    <LaterPart>
      <PulseRecorder />
      {community?.controlRoot && (
        <>
          <ApplyUpkeep community={community} />
          <RootVoucher community={community} />
        </>
      )}
      {community && <UnfinishedMoves community={community} />}
    </LaterPart>
  );
}
