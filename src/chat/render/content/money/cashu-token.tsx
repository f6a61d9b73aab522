'use no memo';

import { Check, Copy } from 'lucide-react';
import { formatCashuAmount, mintHostLabel } from '#src/chat/render/text/cashu/cashu-labels.ts';
import { parseCashuToken, stripCashuScheme } from '#src/chat/render/text/cashu/cashu-token.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/button.tsx';
import { useCopied } from '../use-copied.ts';

const MESSAGES = messageDescriptorMap({
  copyToken: { id: 'cashuToken.copyToken', defaultMessage: 'Copy token' },
  copyHint: { id: 'cashuToken.copyHint', defaultMessage: 'Copy the token to redeem it in an ecash wallet' },
  proofs: { id: 'cashuToken.proofs', defaultMessage: '{count} proofs' },
});

/** Ecash in a message: whoever copies it first can redeem it. */
export function CashuToken({ raw }: { readonly raw: string }) {
  const { formatMessage } = useAppIntl();
  const { isCopied, copy } = useCopied(stripCashuScheme(raw));
  const info = parseCashuToken(raw);
  if (!info) return <span className="break-all">{raw}</span>;
  const { amount, unit, proofs, mint, memo } = info;
  return (
    <span className="my-1 flex w-fit max-w-full items-center gap-4 rounded-lg border border-line bg-wash py-2 ps-3 pe-2">
      <span className="grid min-w-0 text-xs text-muted-foreground">
        <span className="num text-base font-semibold text-foreground">{formatCashuAmount(amount, unit)}</span>
        <span className="truncate">
          <bdi title={mint}>{mintHostLabel(mint)}</bdi>
          {proofs > 1 && ` · ${formatMessage(MESSAGES.proofs, { count: proofs })}`}
        </span>
        {memo && <bdi className="text-sm text-foreground">{memo}</bdi>}
      </span>
      <Button
        size="small"
        data-tip={formatMessage(MESSAGES.copyHint)}
        icon={isCopied ? <Check className="size-4" /> : <Copy className="size-4" />}
        onClick={copy}
      >
        {formatMessage(isCopied ? COMMON_MESSAGES.copied : MESSAGES.copyToken)}
      </Button>
    </span>
  );
}
