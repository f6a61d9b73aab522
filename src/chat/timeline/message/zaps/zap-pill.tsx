'use no memo';

import { Bitcoin, Zap as Bolt } from 'lucide-react';
import { useContext, useState } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { formatZapAmount } from '#src/wallet/zaps/format-zap-amount.ts';
import type { Zap, ZapTally } from '#src/wallet/zaps/types.ts';
import { PersonAvatar } from '../person-avatar.tsx';
import type { ChatMessageProps } from '../types.ts';
import { zapAction } from './zap-action.ts';

const TEXTS = messageDescriptorMap({
  summary: {
    id: 'zapPill.summary',
    defaultMessage: '{sats} sats · {count, plural, one {# zap} other {# zaps}}',
  },
  zap: { id: 'zapPill.zap', defaultMessage: 'Zap' },
});

export interface ZapPillProps {
  readonly message: ChatMessageProps;
  readonly tally: ZapTally;
}

/** The amount that a message has been zapped, and by whom. */
export function ZapPill({ message, tally }: ZapPillProps) {
  const { formatMessage } = useAppIntl();
  const { user } = useContext(CurrentUserContext);
  const [isOpen, setOpen] = useState(false);
  const zap = zapAction(message, user?.pubkey);
  const sats = formatZapAmount(tally.totalSats);
  const summary = formatMessage(TEXTS.summary, { sats, count: tally.count });
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger
        aria-label={summary}
        className={cn(
          'flex h-6.5 items-center gap-1 rounded-full px-2 text-sm font-medium touch:h-8 touch:px-2.5',
          tally.mine
            ? 'bg-primary/12 shadow-[inset_0_0_0_1.5px_var(--focus)]'
            : 'bg-wash-2 text-muted-foreground hover:bg-wash-3',
        )}
      >
        <Bolt aria-hidden className="size-3.5 stroke-2" />
        <span className="num">{sats}</span>
      </PopoverTrigger>
      <PopoverContent side="top" align="start" sideOffset={8} className="w-64 p-0" aria-label={summary}>
        <p className="flex items-center gap-2 border-b border-line px-3 py-2 text-sm text-muted-foreground">
          <Bolt aria-hidden className="size-4" />
          {summary}
        </p>
        <ScrollArea aria-label={summary} className="max-h-52 p-1">
          {tally.zaps.map((each) => (
            <ZapRow key={each.id} zap={each} />
          ))}
        </ScrollArea>
        {zap && (
          <div className="border-t border-line p-2">
            <Button
              size="small"
              variant="primary"
              className="w-full"
              onClick={() => {
                setOpen(false);
                zap();
              }}
            >
              {formatMessage(TEXTS.zap)}
            </Button>
          </div>
        )}
      </PopoverContent>
    </Popover>
  );
}

function ZapRow({ zap: { comment, pubkey, rail, sats } }: { readonly zap: Zap }) {
  const { data } = useAuthor(pubkey);
  const name = useDisplayName(pubkey, data?.metadata);
  const RailMark = rail === 'onchain' ? Bitcoin : Bolt;
  return (
    <div className="px-2 py-1">
      <p className="flex items-center gap-2">
        <PersonAvatar pubkey={pubkey} className="size-5" />
        <span className="min-w-0 flex-1 truncate font-medium">
          <UserName pubkey={pubkey} name={name} />
        </span>
        <span className="num text-sm">{formatZapAmount(sats)}</span>
        <RailMark aria-hidden className="size-3.5 text-muted-foreground" />
      </p>
      {comment && <p className="ps-7 text-sm wrap-anywhere text-muted-foreground">{comment}</p>}
    </div>
  );
}
