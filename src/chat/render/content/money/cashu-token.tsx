'use no memo';

import { useQuery } from '@tanstack/react-query';
import { Check, Copy } from 'lucide-react';
import type { Ref } from 'react';
import { formatCashuAmount, mintHostLabel } from '#src/chat/render/text/cashu/cashu-labels.ts';
import { parseCashuToken, stripCashuScheme, type CashuTokenInfo } from '#src/chat/render/text/cashu/cashu-token.ts';
import { checkCashuTokenState } from '#src/wallet/cashu/check-token-state.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { PopoverButton } from '#src/shell/ui/overlays/popover-on-demand.tsx';
import { rememberCardHeight } from '../../quotes/card-place.ts';
import type { MediaView } from '../token-view.ts';
import { useCopied } from '../use-copied.ts';

/** The query that checks whether a Cashu token has been redeemed. */
const cashuStateKey = (token: string) => ['cashu-state', token] as const;

const MESSAGES = messageDescriptorMap({
  title: { id: 'cashuToken.title', defaultMessage: 'Cashu ecash' },
  about: { id: 'cashuToken.about', defaultMessage: 'About this token' },
  mint: { id: 'cashuToken.mint', defaultMessage: 'Mint' },
  token: { id: 'cashuToken.token', defaultMessage: 'Token' },
  redeemed: { id: 'cashuToken.redeemed', defaultMessage: 'Already redeemed' },
  copyToken: { id: 'cashuToken.copyToken', defaultMessage: 'Copy token' },
  copyHint: { id: 'cashuToken.copyHint', defaultMessage: 'Copy the token to redeem it in an ecash wallet' },
  proofs: { id: 'cashuToken.proofs', defaultMessage: '{count, plural, one {# proof} other {# proofs}}' },
});

export interface CashuTokenProps {
  readonly raw: string;
  /** Why a URL chosen by the sender isn't loaded yet. */
  readonly holdReason: MediaView['holdReason'];
}

/** Ecash in a message. Anyone who copies it can redeem it, but only once. */
export function CashuToken({ raw, holdReason }: CashuTokenProps) {
  const info = parseCashuToken(raw);
  if (!info) return <span className="break-all">{raw}</span>;
  return (
    <CashuTokenCard
      info={info}
      token={stripCashuScheme(raw)}
      isHeld={holdReason(info.mint, true) !== undefined}
      cardRef={rememberCardHeight(raw)}
    />
  );
}

interface CashuTokenCardProps {
  readonly info: CashuTokenInfo;
  readonly token: string;
  readonly isHeld: boolean;
  readonly cardRef: Ref<HTMLSpanElement>;
}

function CashuTokenCard({ info, token, isHeld, cardRef }: CashuTokenCardProps) {
  const { formatMessage } = useAppIntl();
  const { isCopied, copy } = useCopied(token);
  const { data: state } = useQuery({
    queryKey: cashuStateKey(token),
    queryFn: async () => (await checkCashuTokenState(info)) ?? null,
    enabled: !isHeld,
    staleTime: 0,
    gcTime: 0,
    retry: false,
    refetchOnWindowFocus: false,
  });
  const isSpent = state === 'spent';
  const { amount, unit, proofs, mint, memo } = info;
  return (
    <span
      ref={cardRef}
      className="my-1 flex w-fit max-w-full flex-wrap items-center gap-x-4 gap-y-1 rounded-lg border border-line bg-wash py-2 ps-3 pe-2"
    >
      <span className="grid min-w-0 flex-[1_1_9rem] text-xs text-muted-foreground">
        <span className="num text-base font-semibold text-foreground">{formatCashuAmount(amount, unit)}</span>
        <span className="line-clamp-2 wrap-anywhere">
          <bdi title={mint}>{mintHostLabel(mint)}</bdi>
          {proofs > 1 && ` · ${formatMessage(MESSAGES.proofs, { count: proofs })}`}
        </span>
        {memo && <bdi className="text-sm text-foreground">{memo}</bdi>}
      </span>
      <span className="flex flex-none items-center gap-1">
        <Button
          size="small"
          data-tip={isSpent ? undefined : formatMessage(MESSAGES.copyHint)}
          icon={!isSpent && (isCopied ? <Check className="size-4" /> : <Copy className="size-4" />)}
          disabled={isSpent}
          onClick={copy}
        >
          {formatMessage(isSpent ? MESSAGES.redeemed : isCopied ? COMMON_MESSAGES.copied : MESSAGES.copyToken)}
        </Button>
        <PopoverButton
          aria-label={formatMessage(MESSAGES.about)}
          data-tip={formatMessage(MESSAGES.about)}
          className="icon-btn size-8 touch:size-11"
          card={{
            align: 'end',
            'aria-label': formatMessage(MESSAGES.title),
            className: 'w-72 p-3 text-sm',
            children: (
              <>
                <p className="mb-2 font-semibold">{formatMessage(MESSAGES.title)}</p>
                <dl className="grid grid-cols-[auto_minmax(0,1fr)] items-center gap-x-3 gap-y-1">
                  <dt className="text-muted-foreground">{formatMessage(MESSAGES.mint)}</dt>
                  <dd className="truncate" title={mint || undefined}>
                    {mintHostLabel(mint)}
                  </dd>
                  <dt className="text-muted-foreground">{formatMessage(MESSAGES.token)}</dt>
                  <dd className="min-w-0">
                    <button
                      type="button"
                      data-tip={formatMessage(MESSAGES.copyToken)}
                      className="block w-full truncate rounded-sm text-start font-mono text-xs hover:bg-wash-2"
                      onClick={copy}
                    >
                      {isCopied ? formatMessage(COMMON_MESSAGES.copied) : token}
                    </button>
                  </dd>
                </dl>
              </>
            ),
          }}
        >
          <span aria-hidden>🥜</span>
        </PopoverButton>
      </span>
    </span>
  );
}
