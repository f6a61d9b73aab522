/** How somebody can be paid. */
export const paymentTargetsKey = (pubkey = '') => ['payment-targets', pubkey] as const;
