// Recognises "@name" as a mention if the event tags a person of that name.
import { isHex64 } from '#src/core/contracts/ids.ts';
import type { ContentEvent, MessageToken } from './types.ts';

/** A trie of lower-case names. A regular expression of all names could be made slow by malicious names. */
export interface TextMentionIndex {
  /** The person whose name ends here; of several, the one tagged first. */
  pubkey?: string;
  readonly next: Map<string, TextMentionIndex>;
}

/** The profile fields that contain a person's name. */
export interface NamedProfile {
  readonly display_name?: string;
  readonly name?: string;
  readonly nip05?: string;
}

/** Limits the number of profiles that one message can cause to load. */
const MAX_PEOPLE = 100;
const MAX_NAME_LENGTH = 64;
const OPENER = /(?<![A-Za-z0-9_@./])@/g;
const BEHIND_NAME = /^[\s,;.!?:)\]}"']?$/;

/** The people whose names the text may mention, in the order of their tags. */
export function taggedPeople({ content, tags }: Pick<ContentEvent, 'content' | 'tags'>): string[] {
  if (!content.includes('@')) return [];
  const people = tags.filter(([name]) => name === 'p' || name === 'mention').map((tag) => tag[1]?.toLowerCase());
  return [...new Set(people.filter(isHex64))].slice(0, MAX_PEOPLE);
}

export function buildTextMentionIndex(
  people: Iterable<readonly [pubkey: string, profile: NamedProfile | undefined]>,
): TextMentionIndex {
  const index: TextMentionIndex = { next: new Map() };
  for (const [pubkey, profile] of people) {
    for (const name of namesOf(profile)) {
      let node = index;
      for (let at = 0; at < name.length; at++) {
        const letter = name.charAt(at).toLowerCase();
        const next = node.next.get(letter) ?? { next: new Map() };
        node.next.set(letter, next);
        node = next;
      }
      node.pubkey ??= pubkey;
    }
  }
  return index;
}

/** Marks the mentions in a message, including those in its quotes. */
export function applyTextMentions(tokens: readonly MessageToken[], index: TextMentionIndex): readonly MessageToken[] {
  if (index.next.size === 0) return tokens;
  return tokens.flatMap((token) => {
    if (token.type === 'text') return splitTextMentions(token.value, index);
    return token.type === 'quote' ? { ...token, tokens: applyTextMentions(token.tokens, index) } : token;
  });
}

export function splitTextMentions(text: string, index: TextMentionIndex): MessageToken[] {
  const tokens: MessageToken[] = [];
  let at = 0;
  for (const { index: start } of text.matchAll(OPENER)) {
    const mention = start < at ? undefined : findName(text, start + 1, index);
    if (!mention) continue;
    if (start > at) tokens.push({ type: 'text', value: text.slice(at, start) });
    tokens.push({ type: 'text-mention', pubkey: mention.pubkey, raw: text.slice(start, mention.end) });
    at = mention.end;
  }
  if (at < text.length) tokens.push({ type: 'text', value: text.slice(at) });
  return tokens;
}

/** The longest matching name. */
function findName(
  text: string,
  start: number,
  index: TextMentionIndex,
): { readonly pubkey: string; readonly end: number } | undefined {
  let found: { readonly pubkey: string; readonly end: number } | undefined;
  let end = start;
  for (let node: TextMentionIndex | undefined = index; node; node = node.next.get(text.charAt(end++).toLowerCase())) {
    if (node.pubkey && BEHIND_NAME.test(text.charAt(end))) found = { pubkey: node.pubkey, end };
  }
  return found;
}

function namesOf(profile: NamedProfile | undefined): string[] {
  const { display_name: displayName = '', name = '', nip05 = '' } = profile ?? {};
  const address = nip05.startsWith('_@') ? nip05.slice(2) : (nip05.split('@', 1)[0] ?? '');
  return [displayName, name, address]
    .map((text) => text.trim())
    .filter((text) => text && text.length <= MAX_NAME_LENGTH);
}
