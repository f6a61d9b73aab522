/** Letters that aren't composed with an accent, by how people type them. */
const TYPED_AS: Readonly<Record<string, string>> = { ø: 'o', ł: 'l', đ: 'd', ı: 'i', ß: 'ss', æ: 'ae', œ: 'oe' };

/** Normalises a name for searching: lower case, without accents. */
export function plainLetters(text: string): string {
  const small = text.toLowerCase();
  if (!/[\u0080-\uffff]/.test(small)) return small;
  return small
    .normalize('NFD')
    .replace(/([\p{Script=Latin}\p{Script=Greek}])\p{M}+/gu, '$1')
    .replace(/[øłđıßæœ]/g, (letter) => TYPED_AS[letter] ?? letter)
    .normalize('NFC');
}
