import { isIcannDomain, readAsLatin } from './icann-domain.ts';
import { isEscaped } from './is-escaped.ts';

export type LinkPiece =
  | { readonly type: 'text'; readonly value: string }
  | { readonly type: 'link'; readonly text: string; readonly url: string }
  /** The link's text names a different host than its target. */
  | { readonly type: 'spoof'; readonly text: string; readonly url: string };

// Matches from the end of the link's text. The URL may contain balanced round brackets.
const TARGET = /\]\((?:<(https?:\/\/[^\s<>]+)>|(https?:\/\/(?:[^\s()]|\([^\s()]*\))+))\)/g;
const LABELS = /[\p{L}\p{M}\p{N}-]+(?:[.．。｡․][\p{L}\p{M}\p{N}-]+)*/gu;
/** The part of the labels that could be a host: the last label must begin like a suffix. */
const HOST_LIKE = /^.*[.．。｡․][\p{L}\p{M}]{2,}/u;

const DOT_LIKE = /[܁܂꘎ꓸ٠۰]/g;

/** Splits a text at its links. Images are returned as their bare URL. */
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

/** Whether the link's text suggests a different host than its target. */
function isSpoofLink(shown: string, url: string): boolean {
  const target = targetHost(url);
  if (!target) return true;
  // Invisible characters and letters that look like dots must not hide a host from this check.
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

/** A suffix with letters that only look Latin doesn't exist, but readers would mistake it for the Latin one. */
function looksLikeOther(word: string, target: string): boolean {
  const latin = readAsLatin(word);
  const host = latin !== word && /^[\w.-]+$/.test(latin) ? targetHost(`http://${latin}`) : undefined;
  return host !== undefined && host !== target && isIcannDomain(host, true);
}

/** The host of a URL without "www.", which makes no difference to people. */
function targetHost(url: string): string | undefined {
  return (URL.canParse(url) && new URL(url).hostname.replace(/^www\./, '')) || undefined;
}

/** The start of the link whose text ends at `close`. It must be on the same line and after the last closing bracket. */
function findOpener(text: string, from: number, close: number): number {
  const before = text.slice(from, close);
  const start = Math.max(before.lastIndexOf(']'), before.lastIndexOf('\n')) + 1;
  for (let open = before.indexOf('[', start); open >= 0; open = before.indexOf('[', open + 1)) {
    const at = from + open;
    if (at === close - 1) break; // The link's text is empty.
    if (open > start && text[at - 1] === '!' && !isEscaped(text, at - 1)) return at - 1;
    if (!isEscaped(text, at)) return at;
  }
  return -1;
}
