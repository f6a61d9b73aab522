// Character cards are written for people and for other apps, so their texts need cleaning.

/** An unclosed comment extends to the end. */
const REMARK = /<!--[^]*?(?:-->|$)/g;
const CHARACTER = /\{\{char\}\}/gi;
const SEPARATOR = /^[ \t]*<START>[ \t]*$/im;
const PLACEHOLDER = /\{\{([^{}\r\n]{1,40})\}\}/;

/** Removes HTML comments and inserts the character's name. */
export const cleanCardText = (text: string, name: string): string =>
  text
    .replaceAll(REMARK, '')
    .replaceAll(CHARACTER, () => name)
    .trim();

/** Example conversations are separated by `<START>` lines. */
export const splitCardText = (text: string): string[] =>
  text
    .split(new RegExp(SEPARATOR, 'gim'))
    .map((part) => part.trim())
    .filter(Boolean);

/** Every second item is the name of a placeholder, which other apps fill in. */
export const splitAtPlaceholders = (text: string): string[] => text.split(PLACEHOLDER);
