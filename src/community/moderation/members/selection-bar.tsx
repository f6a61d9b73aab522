import { startTransition, useRef, type RefObject } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { leaveFocusTo } from '#src/shell/ui/focus/focus-return.ts';
import { assignableStaffTiers, staffTierByGrant } from '#src/community/protocol/roster/staff-tiers.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { useModeration } from '../actions/use-moderation.ts';
import { tierActionText, useTierChange } from '../roles/use-tier-change.ts';
import type { MemberRow } from './member-rows.ts';
import { useSendKeys } from './use-send-keys.ts';

const MESSAGES = messageDescriptorMap({
  selected: { id: 'membersView.selectedCount', defaultMessage: '{count} selected' },
  sendKeys: { id: 'membersView.sendKeys', defaultMessage: 'Send keys ({count})' },
  sendingKeys: { id: 'membersView.sendingKeys', defaultMessage: 'Sending keys…' },
  doYouKnow: {
    id: 'membersView.sendKeysQuestion',
    defaultMessage: '{count, plural, one {Do you know this person?} other {Do you know these # people?}}',
  },
  mayBeBanned: {
    id: 'membersView.sendKeysRisk',
    defaultMessage:
      "Whoever was banned can add themselves to this list, also with a member's name and picture. With the keys they would read everything again.",
  },
  kick: { id: 'membersView.kick', defaultMessage: 'Kick' },
  kickCount: { id: 'membersView.kickCount', defaultMessage: 'Kick ({count})' },
  ban: { id: 'membersView.ban', defaultMessage: 'Ban' },
  banCount: { id: 'membersView.banCount', defaultMessage: 'Ban ({count})' },
  clear: { id: 'membersView.clear', defaultMessage: 'Clear' },
});

export interface SelectionBarProps {
  /** In the order of the list. */
  readonly chosen: readonly MemberRow[];
  readonly onClear: () => void;
  /** Receives the focus when the bar disappears. */
  readonly heir: RefObject<HTMLElement | null>;
}

/** The actions for all selected members. */
export function SelectionBar({ chosen, heir, onClear }: SelectionBarProps) {
  const { formatMessage } = useAppIntl();
  const { can, community, isDissolved, me, members } = useCommunityPage();
  const { canBan, canKick, canRotateKeys } = useModeration(community, members);
  const open = useOpenPageDialog();
  const { isSending, sendKeys } = useSendKeys(community);
  const pubkeys = chosen.map(({ pubkey }) => pubkey);
  const left = chosen.filter(({ behind, omitted, pubkey }) => pubkey !== me && (behind || omitted));
  const [askFirst, question] = useQuestion();
  const send = async () => {
    const count = left.filter(({ omitted }) => omitted).length;
    const confirmLabel = formatMessage(MESSAGES.sendKeys, { count: left.length });
    const isKnown =
      count === 0 ||
      (await askFirst({
        title: formatMessage(MESSAGES.doYouKnow, { count }),
        description: formatMessage(MESSAGES.mayBeBanned),
        confirmLabel,
        tone: 'warning',
      }));
    if (isKnown && (await sendKeys(left.map(({ pubkey }) => pubkey)))) clear();
  };
  const bar = useRef<HTMLDivElement>(null);
  const leaveFocus = () => {
    if (bar.current && heir.current) leaveFocusTo(bar.current, heir.current);
  };
  const clear = () => {
    leaveFocus();
    onClear();
  };
  const ask = (kind: 'ban' | 'kick', mayAct: (target: Pubkey) => boolean) => {
    // The dialog restores the focus to the previous element, but the bar will be gone by then.
    leaveFocus();
    const targets = pubkeys.filter(mayAct);
    const ineligible = pubkeys.filter((pubkey) => !mayAct(pubkey));
    // A transition, because there can be thousands of targets.
    startTransition(() => open({ kind, targets, ineligible, onDone: onClear }));
  };
  const [kickable, bannable] = [canKick, canBan].map((mayAct) => pubkeys.filter(mayAct).length) as [number, number];
  const [single, ...others] = pubkeys;
  return (
    <div
      ref={bar}
      className="sticky -bottom-3 z-10 mt-2 flex items-center gap-2 overflow-x-auto rounded-lg *:flex-none tall:flex-wrap border border-line bg-card p-2 shadow-lg"
    >
      <strong role="status" className="me-auto px-2">
        {formatMessage(MESSAGES.selected, { count: chosen.length })}
      </strong>
      {canRotateKeys && left.length > 0 && (
        <Button size="small" busy={isSending} onClick={() => void send()}>
          {isSending ? formatMessage(MESSAGES.sendingKeys) : formatMessage(MESSAGES.sendKeys, { count: left.length })}
        </Button>
      )}
      {single && others.length === 0 && can.manageRoles && !isDissolved && (
        <TierButtons member={single} onDone={clear} />
      )}
      {(can.kick || can.ban) && (
        <>
          <Button size="small" disabled={kickable === 0} onClick={() => ask('kick', canKick)}>
            {kickable > 0 ? formatMessage(MESSAGES.kickCount, { count: kickable }) : formatMessage(MESSAGES.kick)}
          </Button>
          <Button size="small" variant="destructive" disabled={bannable === 0} onClick={() => ask('ban', canBan)}>
            {bannable > 0 ? formatMessage(MESSAGES.banCount, { count: bannable }) : formatMessage(MESSAGES.ban)}
          </Button>
        </>
      )}
      <Button size="small" variant="ghost" onClick={clear}>
        {formatMessage(MESSAGES.clear)}
      </Button>
      {question}
    </div>
  );
}

function TierButtons({ member, onDone }: { readonly member: Pubkey; readonly onDone: () => void }) {
  const { formatMessage } = useAppIntl();
  const { community, control, me } = useCommunityPage();
  const { changeTier, isChangingTier } = useTierChange(community);
  if (!control || !me) return null;
  const current = staffTierByGrant(control.roster, member);
  return assignableStaffTiers(control.roster, me, control.ownerHex, member).map((tier) => (
    <Button
      key={tier}
      size="small"
      busy={isChangingTier}
      onClick={() => void changeTier(member, tier).then((isDone) => isDone && onDone())}
    >
      {formatMessage(tierActionText(tier, current))}
    </Button>
  ));
}
