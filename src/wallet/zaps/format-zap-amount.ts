import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { currentLocale, translate } from '#src/i18n/translate.ts';

const MESSAGES = messageDescriptorMap({
  millions: { id: 'zaps.millions', defaultMessage: '{value}m' },
  thousands: { id: 'zaps.thousands', defaultMessage: '{value}k' },
});

/** A short, rounded amount, such as "2.1k". */
export function formatZapAmount(sats: number): string {
  const short = (value: number) =>
    value.toLocaleString(currentLocale(), { maximumFractionDigits: 1, useGrouping: false });
  if (sats >= 1_000_000) return translate(MESSAGES.millions, { value: short(sats / 1_000_000) });
  return sats >= 1_000 ? translate(MESSAGES.thousands, { value: short(sats / 1_000) }) : short(sats);
}
