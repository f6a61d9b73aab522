// The payment methods, in display order.
import type { PaymentType } from '#src/core/config/app-config.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { isBitcoinAuthority, isLightningAuthority } from './payment-addresses.ts';

export interface PaymentMethod {
  readonly type: PaymentType;
  readonly label: string;
  readonly short: string;
  readonly symbol: string;
  readonly kind: 'bitcoin' | 'lightning' | 'generic';
  /** Whether a text is a valid address or user name for this method. */
  readonly validate: (authority: string) => boolean;
  /** A link that opens a wallet or a web page; absent if the app itself can pay. */
  readonly uri?: (authority: string) => string;
  readonly placeholder: () => string;
}

const PLACEHOLDERS = messageDescriptorMap({
  monero: { id: 'paymentTargets.placeholder.monero', defaultMessage: '4… (Monero address)' },
  ethereum: { id: 'paymentTargets.placeholder.ethereum', defaultMessage: '0x… (Ethereum address)' },
  nano: { id: 'paymentTargets.placeholder.nano', defaultMessage: 'nano_… (Nano address)' },
});

/** Ignores surrounding spaces. */
const matches = (pattern: RegExp) => (authority: string) => pattern.test(authority.trim());
const withScheme = (scheme: string) => (authority: string) => `${scheme}:${authority.trim()}`;
/** Users write their names on these services with or without the leading sign. */
const onSite = (start: string) => (authority: string) => start + authority.trim().replace(/^[$@]/, '');

const isHandle = matches(/^[$@]?[\w.-]{1,64}$/);

export const PAYMENT_TARGET_TYPES: readonly PaymentMethod[] = [
  {
    type: 'bitcoin',
    label: 'Bitcoin',
    short: 'BTC',
    symbol: '\u20BF',
    kind: 'bitcoin',
    validate: isBitcoinAuthority,
    placeholder: () => 'bc1… or sp1…',
  },
  {
    type: 'lightning',
    label: 'Lightning',
    short: 'LBTC',
    symbol: '\u26A1',
    kind: 'lightning',
    validate: isLightningAuthority,
    placeholder: () => 'you@wallet.example',
  },
  {
    type: 'monero',
    label: 'Monero',
    short: 'XMR',
    symbol: '\u0271',
    kind: 'generic',
    validate: matches(/^[48][a-z\d]{94,105}$/i),
    uri: withScheme('monero'),
    placeholder: () => translate(PLACEHOLDERS.monero),
  },
  {
    type: 'ethereum',
    label: 'Ethereum',
    short: 'ETH',
    symbol: '\u039E',
    kind: 'generic',
    validate: matches(/^0x[\da-f]{40}$/i),
    uri: withScheme('ethereum'),
    placeholder: () => translate(PLACEHOLDERS.ethereum),
  },
  {
    type: 'nano',
    label: 'Nano',
    short: 'XNO',
    symbol: '\u04FE',
    kind: 'generic',
    validate: matches(/^(nano|xrb)_[13][13-9a-km-uw-z]{59}$/),
    uri: withScheme('nano'),
    placeholder: () => translate(PLACEHOLDERS.nano),
  },
  {
    type: 'cashme',
    label: 'Cash App',
    short: 'Cash App',
    symbol: '$',
    kind: 'generic',
    validate: isHandle,
    uri: onSite('https://cash.app/$'),
    placeholder: () => '$cashtag',
  },
  {
    type: 'venmo',
    label: 'Venmo',
    short: 'Venmo',
    symbol: '$',
    kind: 'generic',
    validate: isHandle,
    uri: onSite('https://venmo.com/u/'),
    placeholder: () => '@username',
  },
  {
    type: 'revolut',
    label: 'Revolut',
    short: 'Revolut',
    symbol: '£',
    kind: 'generic',
    validate: isHandle,
    uri: onSite('https://revolut.me/'),
    placeholder: () => 'username',
  },
];
