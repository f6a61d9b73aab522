import { ChevronRight } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { useCreatorInviteList } from '#src/community/admin/invites/use-invite-links.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { useCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import { CommunityIcon } from './community-icon.tsx';
import { useShareEligibility } from './use-share-eligibility.ts';

const MESSAGES = messageDescriptorMap({
  pick: { id: 'shareToDiscoverDialog.pick', defaultMessage: 'Pick a community you own or admin' },
  checking: { id: 'shareToDiscoverDialog.checkingCommunities', defaultMessage: 'Checking your communities…' },
  noneEligible: {
    id: 'shareToDiscoverDialog.noneEligible',
    defaultMessage:
      "None of your communities can be listed here: sharing needs a community you own or admin with a live invite link of yours to publish. Create an invite link from the community's menu first.",
  },
});

interface CommunityPickerProps {
  readonly onSelect: (idHex: Hex64) => void;
}

/** Lists the account's communities that it may publish and for which it has a link. */
export function CommunityPicker({ onSelect }: CommunityPickerProps) {
  const { formatMessage } = useAppIntl();
  const { data: links, isLoading } = useCreatorInviteList();
  const [eligible, setEligible] = useState<ReadonlyMap<Hex64, boolean>>(new Map());
  const now = nowSeconds();
  const live = (links?.entries ?? []).filter(({ expires_at: end }) => end === undefined || end > now);
  const withLink = new Set(live.map(({ community_id }) => community_id));
  const candidates = useCommunityEntries().filter(({ community_id }) => withLink.has(community_id));
  const isChecking = isLoading || candidates.some(({ community_id }) => !eligible.has(community_id));
  const isNone = !isChecking && !candidates.some(({ community_id }) => eligible.get(community_id));
  const report = (idHex: Hex64, isEligible: boolean) =>
    setEligible((known) => (known.get(idHex) === isEligible ? known : new Map(known).set(idHex, isEligible)));
  return (
    <section aria-label={formatMessage(MESSAGES.pick)} className="grid grid-cols-1 gap-2">
      {!isNone && <h3 className="font-semibold">{formatMessage(MESSAGES.pick)}</h3>}
      <ul className="grid max-h-72 grid-cols-1 overflow-y-auto empty:hidden">
        {candidates.map(({ community_id }) => (
          <CommunityPickerRow key={community_id} idHex={community_id} onSelect={onSelect} onEligibility={report} />
        ))}
      </ul>
      {isChecking && (
        <p role="status" className="flex items-center gap-2 text-sm text-muted-foreground">
          <Spinner className="size-4" />
          {formatMessage(MESSAGES.checking)}
        </p>
      )}
      {isNone && <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.noneEligible)}</p>}
    </section>
  );
}

interface CommunityPickerRowProps extends CommunityPickerProps {
  readonly idHex: Hex64;
  readonly onEligibility: (idHex: Hex64, isEligible: boolean) => void;
}

function CommunityPickerRow({ idHex, onEligibility, onSelect }: CommunityPickerRowProps) {
  const { community, folded, isEligible, isLoading } = useShareEligibility(idHex);
  const report = useEffectEvent(onEligibility);
  useEffect(() => {
    if (!isLoading) report(idHex, isEligible);
  }, [idHex, isEligible, isLoading]);
  if (!isEligible) return null;
  const name = folded?.metadata?.name?.trim() || community?.name || '…';
  return (
    <li>
      <button
        type="button"
        className="flex w-full items-center gap-3 rounded-sm px-2 py-1.5 text-start hover:bg-wash touch:min-h-11"
        onClick={() => onSelect(idHex)}
      >
        <CommunityIcon communityId={idHex} icon={folded?.metadata?.icon} name={name} />
        <span className="min-w-0 grow truncate">{name}</span>
        <ChevronRight aria-hidden className="size-4 text-muted-foreground rtl:rotate-180" />
      </button>
    </li>
  );
}
