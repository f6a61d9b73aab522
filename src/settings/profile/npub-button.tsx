import { Check, Copy } from 'lucide-react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { safeNpubEncode, shortNpub } from '#src/core/nostr/nip19.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCopied } from '#src/chat/render/content/use-copied.ts';

const COPY_NPUB = { id: 'profilePreviewCard.copyNpub', defaultMessage: 'Copy profile ID' };

export function NpubButton({ pubkey }: { readonly pubkey: Pubkey }) {
  const { formatMessage } = useAppIntl();
  const npub = safeNpubEncode(pubkey) ?? '';
  const { copy, isCopied } = useCopied(npub);
  const Icon = isCopied ? Check : Copy;
  if (!npub) return null;
  return (
    <button
      type="button"
      onClick={copy}
      data-tip={formatMessage(COPY_NPUB)}
      className="flex w-fit items-center gap-1.5 font-mono text-xs text-muted-foreground hover:text-foreground touch:min-h-8"
    >
      <span className="sr-only">{formatMessage(COPY_NPUB)}</span>
      {shortNpub(pubkey)}
      <Icon aria-hidden className="size-3.5 stroke-2" />
    </button>
  );
}
