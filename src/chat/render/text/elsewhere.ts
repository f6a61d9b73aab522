// Links whose codecs belong to other parts of the program. A message only needs to know that they are some.

/** Addresses that a wallet can pay. No wallet reads them yet, so they stay text. */
export const isPaymentUri = (_text: string): boolean => false;
