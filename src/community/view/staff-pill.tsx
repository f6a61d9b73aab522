'use no memo';

import { Crown, Shield } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { tintOf } from '#src/chat/timeline/message/row/name-look.ts';

const TITLES = messageDescriptorMap({
  owner: { id: 'staffPill.ownerTitle', defaultMessage: 'Community owner' },
  admin: { id: 'staffPill.adminTitle', defaultMessage: 'Community admin' },
  moderator: { id: 'staffPill.moderatorTitle', defaultMessage: 'Community moderator' },
});

export interface StaffPillProps {
  readonly tier: 'owner' | 'admin' | 'moderator';
  /** The name that the community gives to the role. */
  readonly role: string | undefined;
  readonly color: string | undefined;
}

/** A badge for staff members. */
export function StaffPill({ color, role, tier }: StaffPillProps) {
  const { formatMessage } = useAppIntl();
  const title = formatMessage(TITLES[tier]);
  const Icon = tier === 'owner' ? Crown : Shield;
  const tint = tier === 'owner' ? undefined : color;
  const classes = {
    owner: 'bg-black text-white shadow-[inset_0_0_0_1px_var(--line)]',
    admin: 'bg-primary/15 text-foreground',
    moderator: '',
  }[tier];
  return (
    <Pill
      role="img"
      aria-label={title}
      data-tip={title}
      className={cn('flex-none self-center', tint ? 'tinted' : classes)}
      style={tintOf(tint)}
    >
      <Icon aria-hidden className="size-3 stroke-[2.2]" />
      {tier !== 'owner' && <span className="max-w-28 truncate">{role ?? title}</span>}
    </Pill>
  );
}
