// The texts of a character card are written for programs as well as for people.

/** A remark may be left open: then it takes the rest. */
const REMARK = /<!--[^]*?(?:-->|$)/g;
const CHARACTER = /\{\{char\}\}/gi;
const SEPARATOR = /^[ \t]*<START>[ \t]*$/im;
const PLACEHOLDER = /\{\{([^{}\r\n]{1,40})\}\}/;

/** Without remarks, and with the name of the character. */
export const cleanCardText = (text: string, name: string): string =>
  text
    .replaceAll(REMARK, '')
    .replaceAll(CHARACTER, () => name)
    .trim();

/** Examples of conversations are told apart by lines that say so. */
export const splitCardText = (text: string): string[] =>
  text
    .split(new RegExp(SEPARATOR, 'gim'))
    .map((part) => part.trim())
    .filter(Boolean);

/** Every second piece is the name of a placeholder, which another program fills in. */
export const splitAtPlaceholders = (text: string): string[] => text.split(PLACEHOLDER);
