'use no memo';

import { Gem } from 'lucide-react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { PopoverButton } from '#src/shell/ui/overlays/popover-on-demand.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { parseSovraMembership, type ProfileContent } from './membership.ts';

const TITLE = messageDescriptor({ id: 'sovraPill.title', defaultMessage: 'OSTREL Sovra member' });

const SovraPillPopover = lazyPart('page', async () => (await import('./sovra-pill-popover.tsx')).SovraPillPopover);

export interface SovraPillProps {
  readonly metadata?: ProfileContent | undefined;
  /** For previews: shows the badge without a membership. */
  readonly force?: boolean;
  /** Set it to false inside links and buttons. */
  readonly interactive?: boolean;
}

/** The badge behind a member's name, unless the member has hidden it. */
export function SovraPill({ metadata, force, interactive = true }: SovraPillProps) {
  const title = useAppIntl().formatMessage(TITLE);
  const membership = parseSovraMembership(metadata);
  if (!force && (!membership || membership.badge === false)) return null;
  const look = { 'data-tip': title, className: 'pill flex-none self-center' };
  const label = (
    <>
      <Gem aria-hidden className="size-2.5 stroke-2" />
      Sovra
    </>
  );
  if (!interactive) return <Pill {...look}>{label}</Pill>;
  const card = {
    'aria-label': title,
    align: 'start',
    className: 'max-w-64 p-3',
    children: <SovraPillPopover />,
  } as const;
  return (
    <PopoverButton {...look} card={card}>
      {label}
    </PopoverButton>
  );
}
