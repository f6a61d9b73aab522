import { Check } from 'lucide-react';
import { useEsploraApis } from '#src/accounts/lists/payments/esplora-apis.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button, buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { ToneTile } from '#src/shell/ui/overlays/dialog.tsx';
import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { getAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { formatAmount, type Sats } from '../../amounts.ts';
import { useBtcPrice } from '../../btc-price.ts';

const TEXTS = messageDescriptorMap({
  bitcoinSent: { id: 'zapSuccessScreen.bitcoinSent', defaultMessage: 'Bitcoin sent' },
  to: { id: 'zapSuccessScreen.to', defaultMessage: 'To' },
  viewTransaction: { id: 'zapSuccessScreen.viewTransaction', defaultMessage: 'View transaction' },
});

export interface ZapSuccessScreenProps {
  readonly pubkey: string;
  readonly sats: Sats;
  /** For on-chain payments. */
  readonly txid?: string | undefined;
  readonly onDone: () => void;
}

export function ZapSuccessScreen({ onDone, pubkey, sats, txid }: ZapSuccessScreenProps) {
  const { formatMessage } = useAppIntl();
  const currency = useSetting('currencyDisplay');
  const { price } = useBtcPrice();
  const [explorer] = useEsploraApis();
  const { data } = useAuthor(pubkey);
  const name = useDisplayName(pubkey, data?.metadata);
  return (
    <div role="status" className="grid justify-items-center gap-3 text-center">
      <ToneTile tone="warning">
        <Check />
      </ToneTile>
      <h3 className="text-lg font-semibold">{formatMessage(TEXTS.bitcoinSent)}</h3>
      <p className="num text-3xl font-semibold">{formatAmount(sats, currency, price)}</p>
      <p className="flex max-w-full items-center gap-2 rounded-full bg-wash-2 px-3 py-1.5 text-sm">
        <span className="text-muted-foreground">{formatMessage(TEXTS.to)}</span>
        <Avatar shape={getAvatarShape(data?.metadata)} className="size-5" aria-hidden>
          <AvatarImage pubkey={pubkey} src={data?.metadata?.picture} imeta={data?.imeta?.picture} />
          <AvatarFallback>
            <AvatarInitial name={name} pubkey={pubkey} />
          </AvatarFallback>
        </Avatar>
        <span className="truncate font-medium">
          <UserName pubkey={pubkey} name={name} />
        </span>
      </p>
      {txid && explorer && (
        <a
          // The explorer's website is beside its API.
          href={`${explorer.replace(/\/api$/, '')}/tx/${txid}`}
          target="_blank"
          rel="noopener noreferrer"
          className={buttonClass({ variant: 'outline' })}
          onClick={onDone}
        >
          {formatMessage(TEXTS.viewTransaction)}
        </a>
      )}
      <Button variant="primary" className="mt-2 w-full" onClick={onDone}>
        {formatMessage(COMMON_MESSAGES.done)}
      </Button>
    </div>
  );
}
