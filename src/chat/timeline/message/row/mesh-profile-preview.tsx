'use no memo';

import { AtSign, Check, Copy, MessageCircle } from 'lucide-react';
import { useState, type ReactElement } from 'react';
import { copyText } from '#src/core/media/clipboard.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
import { useBriefly } from '#src/shell/ui/use-briefly.ts';
import type { DisplayIdentity } from '../types.ts';
import { tintOf } from './name-look.ts';
import { PeerAvatar, peerGround, PeerName } from './peer-identity.tsx';

const MESSAGES = messageDescriptorMap({
  copyPeerId: { id: 'meshProfilePreviewCard.copyPeerId', defaultMessage: 'Copy peer id' },
  nearbyPeer: { id: 'meshProfilePreviewCard.nearbyPeer', defaultMessage: 'Nearby mesh peer' },
  message: { id: 'meshProfilePreviewCard.message', defaultMessage: 'Message' },
  mention: { id: 'meshProfilePreviewCard.mention', defaultMessage: 'Mention' },
});

const COPIED_MS = 1_500;

/** The available actions for a nearby mesh peer. */
export interface MeshActions {
  readonly peerID: string;
  readonly isSelf: boolean;
  readonly onMessage?: (peerID: string) => void;
  readonly onMention?: (peerID: string) => void;
}

export interface MeshProfilePreviewProps extends MeshActions {
  readonly identity: DisplayIdentity;
  /** Must be a button. */
  readonly children: ReactElement;
}

/** Opens the card of a nearby mesh peer, who has no profile. */
export function MeshProfilePreview({ children, ...card }: MeshProfilePreviewProps) {
  const [open, setOpen] = useState(false);
  return (
    <Popover modal open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent
        aria-label={card.identity.name}
        align="start"
        sideOffset={8}
        className="w-72 overflow-hidden p-0"
        onClick={(event) => event.stopPropagation()}
      >
        <MeshProfilePreviewCard {...card} onAction={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  );
}

interface CardProps extends Omit<MeshProfilePreviewProps, 'children'> {
  readonly onAction: () => void;
}

function MeshProfilePreviewCard({ peerID, identity, isSelf, onMessage, onMention, onAction }: CardProps) {
  const { formatMessage } = useAppIntl();
  const choose = (act: (peerID: string) => void) => () => {
    onAction();
    act(peerID);
  };
  return (
    <>
      <div className={cn('h-16', peerGround(identity.color))} style={tintOf(identity.color)} />
      <div className="-mt-8 grid justify-items-start gap-1 px-4 pb-4">
        <span className="rounded-full bg-popover p-1">
          <PeerAvatar identity={identity} className="size-16 text-2xl" />
        </span>
        <PeerName identity={identity} className="text-lg wrap-anywhere" />
        <CopyPeerId peerID={peerID} />
        <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.nearbyPeer)}</p>
        {!isSelf && (onMessage || onMention) && (
          <div className="mt-2 flex gap-2">
            {onMessage && (
              <Button size="small" icon={<MessageCircle className="size-4" />} onClick={choose(onMessage)}>
                {formatMessage(MESSAGES.message)}
              </Button>
            )}
            {onMention && (
              <Button size="small" icon={<AtSign className="size-4" />} onClick={choose(onMention)}>
                {formatMessage(MESSAGES.mention)}
              </Button>
            )}
          </div>
        )}
      </div>
    </>
  );
}

function CopyPeerId({ peerID }: { readonly peerID: string }) {
  const { formatMessage } = useAppIntl();
  const [copied, setCopied] = useBriefly<true>(COPIED_MS);
  // The id is shown on the button; without clipboard access the user can copy it by hand.
  const copy = () =>
    void copyText(peerID).then(
      () => setCopied(true),
      () => {},
    );
  const Icon = copied ? Check : Copy;
  return (
    <button
      type="button"
      data-tip={formatMessage(MESSAGES.copyPeerId)}
      onClick={copy}
      className="flex max-w-full items-center gap-1.5 font-mono text-xs text-muted-foreground hover:text-foreground"
    >
      <span className="truncate">{peerID}</span>
      <Icon aria-hidden className="size-3.5" />
    </button>
  );
}
