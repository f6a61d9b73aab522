// Applications and reports that were opened in this page, by public key and wrap id; nothing for those that can't be opened.

/** Of the person who applies. */
export const decryptMemo = new Map<string, unknown>();
/** Of the staff. */
export const reviewDecryptMemo = new Map<string, unknown>();

export function clearMemoryCaches(): void {
  decryptMemo.clear();
  reviewDecryptMemo.clear();
}
