import { useAppIntl } from '#src/i18n/use-app-intl.ts';

/** The price of everything. */
export const usePrice = (): string => useAppIntl().formatNumber(0, { style: 'currency', currency: 'USD' });
