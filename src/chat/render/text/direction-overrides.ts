/**
 * Takes out the characters that turn letters around, so that "moc.knab" or "gpj.exe" can't show as something else.
 * Scripts that run from right to left need none of them.
 */
export const withoutDirectionOverrides = (text: string): string => text.replace(/[\u202D\u202E]/g, '');
