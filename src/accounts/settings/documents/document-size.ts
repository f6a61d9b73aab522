/**
 * Encrypted and in Base64 a document becomes nearly half as long again, and many relays refuse events of 64 KiB. Larger
 * ones of older builds are read all the same.
 */
export const MAX_DOCUMENT_BYTES = 40_960;
/** What remains for the values beside which editions the writer knew. */
export const MAX_VALUES_BYTES = MAX_DOCUMENT_BYTES - 1_024;

export const jsonBytes = (value: unknown): number => new TextEncoder().encode(JSON.stringify(value)).length;
