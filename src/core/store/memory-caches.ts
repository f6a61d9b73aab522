// Applications and reports decrypted in this page, by public key and wrap id; undefined for those that can't be
// decrypted.

/** For applicants. */
export const decryptMemo = new Map<string, unknown>();
/** For staff. */
export const reviewDecryptMemo = new Map<string, unknown>();

export function clearMemoryCaches(): void {
  decryptMemo.clear();
  reviewDecryptMemo.clear();
}
