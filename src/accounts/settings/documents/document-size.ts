/**
 * Encryption and Base64 make a document almost half as long again, and many relays refuse events over 64 KiB. Larger
 * documents of older builds can still be read.
 */
export const MAX_DOCUMENT_BYTES = 40_960;
/** The space for values, besides the list of editions that the writer knew. */
export const MAX_VALUES_BYTES = MAX_DOCUMENT_BYTES - 1_024;

export const jsonBytes = (value: unknown): number => new TextEncoder().encode(JSON.stringify(value)).length;
