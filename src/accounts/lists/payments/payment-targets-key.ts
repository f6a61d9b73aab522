export const paymentTargetsKey = (pubkey = '') => ['payment-targets', pubkey] as const;
