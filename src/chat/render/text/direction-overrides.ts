/**
 * Removes characters that reverse the text direction, with which "moc.knab" or "gpj.exe" could be displayed as
 * something else. Right-to-left scripts don't need them.
 */
export const withoutDirectionOverrides = (text: string): string => text.replace(/[\u202D\u202E]/g, '');
