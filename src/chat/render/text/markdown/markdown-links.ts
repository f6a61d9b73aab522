import { isIcannDomain, readAsLatin } from './icann-domain.ts';
import { isEscaped } from './is-escaped.ts';

export type LinkPiece =
  | { readonly type: 'text'; readonly value: string }
  | { readonly type: 'link'; readonly text: string; readonly url: string }
  /** The shown text names another host than the one that the link leads to. */
  | { readonly type: 'spoof'; readonly text: string; readonly url: string };

// From the end of the shown text on; an address keeps the round brackets that it closes itself.
const TARGET = /\]\((?:<(https?:\/\/[^\s<>]+)>|(https?:\/\/(?:[^\s()]|\([^\s()]*\))+))\)/g;
const LABELS = /[\p{L}\p{M}\p{N}-]+(?:[.．。｡․][\p{L}\p{M}\p{N}-]+)*/gu;
/** As much of the labels as could be a host: the last one has to begin like a suffix. */
const HOST_LIKE = /^.*[.．。｡․][\p{L}\p{M}]{2,}/u;

const DOT_LIKE = /[܁܂꘎ꓸ٠۰]/g;

/** Splits a text at its links. An image is given as its bare address. */
export function parseMarkdownLinks(text: string): LinkPiece[] {
  if (!text.includes('](')) return text ? [{ type: 'text', value: text }] : [];
  const pieces: LinkPiece[] = [];
  const addText = (value: string) => value && pieces.push({ type: 'text', value });
  let at = 0;
  let searched = 0;
  TARGET.lastIndex = 0;
  for (let target = TARGET.exec(text); target; target = TARGET.exec(text)) {
    const opener = findOpener(text, searched, target.index);
    if (opener < 0) {
      searched = target.index + 1;
      TARGET.lastIndex = searched;
      continue;
    }
    const isImage = text[opener] === '!';
    const shown = text.slice(opener + (isImage ? 2 : 1), target.index);
    const url = target[1] ?? target[2] ?? '';
    addText(text.slice(at, opener));
    if (isImage) addText(url);
    else pieces.push({ type: isSpoofLink(shown, url) ? 'spoof' : 'link', text: shown, url });
    at = searched = TARGET.lastIndex;
  }
  addText(text.slice(at));
  return pieces;
}

/** Whether the shown text promises another host than the link's own. */
function isSpoofLink(shown: string, url: string): boolean {
  const target = targetHost(url);
  if (!target) return true;
  // A character that nobody sees must not hide a host from this test, nor one that looks like a dot.
  const visible = withPlainDots(shown.replace(/\p{Default_Ignorable_Code_Point}/gu, ''));
  return [...visible.matchAll(LABELS)].some(({ 0: labels, index }) => {
    const word = HOST_LIKE.exec(labels)?.[0];
    if (word === undefined) return false;
    const host = targetHost(`http://${word}`);
    if (host === target) return false;
    const hasScheme = /https?:\/\/$/i.test(readAsLatin(visible.slice(Math.max(0, index - 8), index)));
    return hasScheme || host === undefined || isIcannDomain(host, true) || looksLikeOther(word, target);
  });
}

const withPlainDots = (text: string): string => text.replace(DOT_LIKE, '.');

/** No suffix is written in letters that only look Latin, but a reader takes them for one. */
function looksLikeOther(word: string, target: string): boolean {
  const latin = readAsLatin(word);
  const host = latin !== word && /^[\w.-]+$/.test(latin) ? targetHost(`http://${latin}`) : undefined;
  return host !== undefined && host !== target && isIcannDomain(host, true);
}

/** The host that a link leads to; "www." makes no difference to people. */
function targetHost(url: string): string | undefined {
  return (URL.canParse(url) && new URL(url).hostname.replace(/^www\./, '')) || undefined;
}

/** Where the link begins whose shown text ends at `close`: on its line, behind the last bracket that closed. */
function findOpener(text: string, from: number, close: number): number {
  const before = text.slice(from, close);
  const start = Math.max(before.lastIndexOf(']'), before.lastIndexOf('\n')) + 1;
  for (let open = before.indexOf('[', start); open >= 0; open = before.indexOf('[', open + 1)) {
    const at = from + open;
    if (at === close - 1) break; // Nothing is shown.
    if (open > start && text[at - 1] === '!' && !isEscaped(text, at - 1)) return at - 1;
    if (!isEscaped(text, at)) return at;
  }
  return -1;
}
