// Converts between sats, millisats, dollars and typed amounts. No other file does.
import type { AppConfig } from '#src/core/config/app-config.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { currentLocale, translate } from '#src/i18n/translate.ts';

declare const unit: unique symbol;

/** Whole satoshis. */
export type Sats = number & { readonly [unit]: 'Sats' };
/** Whole millisatoshis, the unit of Lightning payments. */
export type Msats = number & { readonly [unit]: 'Msats' };
/** The unit in which the user reads and types amounts. */
export type Currency = AppConfig['currencyDisplay'];
/** Dollars for one bitcoin; undefined while unknown. */
export type BtcPrice = number | undefined;

const SATS_A_BTC = 100_000_000;
const LARGE_USD = 100;

const SATS_AMOUNT = messageDescriptor({
  id: 'bitcoinMoney.satsAmount',
  defaultMessage: '{count, plural, one {# sat} other {# sats}}',
});

/** Accepts non-negative safe integers. Anything else is undefined. */
export const parseSats = (value: unknown): Sats | undefined =>
  Number.isSafeInteger(value) && (value as number) >= 0 ? (value as Sats) : undefined;

export const parseMsats = (value: unknown): Msats | undefined => parseSats(value) as number | undefined as Msats;

export const satsOf = (count: number): Sats => Math.max(0, Math.round(count)) as Sats;
export const toMsats = (sats: Sats): Msats => (sats * 1000) as Msats;
export const wholeSats = (msats: Msats = 0 as Msats): Sats => Math.floor(msats / 1000) as Sats;
/** Rounded up. */
export const coveringSats = (msats: Msats): Sats => Math.ceil(msats / 1000) as Sats;

/** In bitcoin with all eight decimals, as payment links need it. */
export const satsToBtcText = (sats: number): string => (sats / SATS_A_BTC).toFixed(8);

export const formatBtc = (sats: number): string => satsToBtcText(sats).replace(/\.?0+$/, '');

export const formatNumber = (value: number): string => value.toLocaleString(currentLocale());

const formatUsd = (sats: number, price: number): string =>
  toUsd(sats, price).toLocaleString('en-US', { style: 'currency', currency: 'USD' });

const usdToSats = (usd: number, price: number): Sats => satsOf((usd / price) * SATS_A_BTC);

export const formatSats = (count: number): string => translate(SATS_AMOUNT, { count });

/** In the user's currency; in sats while there is no price. */
export const formatAmount = (sats: number, currency: Currency, price: BtcPrice): string =>
  currency === 'usd' && isPositive(price) ? formatUsd(sats, price) : formatSats(sats);

/** The typed or chosen amount in sats. 0 if it isn't an amount, and for dollars without a price. */
export function amountToSats(entered: number | string, currency: Currency, price: BtcPrice): Sats {
  const value = enteredNumber(entered);
  if (!isPositive(value)) return satsOf(0);
  if (currency === 'sats') return satsOf(value);
  return isPositive(price) ? usdToSats(value, price) : satsOf(0);
}

export function formatEnteredAmount(entered: number | string, currency: Currency): string {
  const value = enteredNumber(entered);
  if (!isPositive(value)) return '';
  return currency === 'sats' ? formatSats(Math.round(value)) : formatEnteredUsd(value);
}

/** "$0.50", but "$5" and "$12.5", as people type them. */
export const formatEnteredUsd = (value: number): string => `$${value < 1 ? value.toFixed(2) : value}`;

export const enteredNumber = (entered: number | string): number => Number.parseFloat(String(entered));

/** Whether the amount is so large that the user has to confirm it. */
export const isLargeUsdAmount = (sats: number, price: BtcPrice): boolean =>
  isPositive(price) && isPositive(sats) && toUsd(sats, price) >= LARGE_USD;

const toUsd = (sats: number, price: number): number => (sats / SATS_A_BTC) * price;
const isPositive = (value: number | undefined): value is number => Number.isFinite(value) && (value as number) > 0;
