// People written as "@" and their name, recognised when the event tags them.
import { isHex64 } from '#src/core/contracts/ids.ts';
import { escapePattern } from './escape-pattern.ts';
import type { ContentEvent, MessageToken } from './types.ts';

export interface TextMentionIndex {
  /** From a name in lower case to the first tagged person who has it. */
  readonly byName: ReadonlyMap<string, string>;
  readonly regex?: RegExp;
}

/** The fields of a profile that name its person. */
export interface NamedProfile {
  readonly display_name?: string;
  readonly name?: string;
  readonly nip05?: string;
}

export const EMPTY_MENTION_INDEX: TextMentionIndex = { byName: new Map() };

/** The people whose names a text may mention. */
export function taggedPeople({ content, tags }: Pick<ContentEvent, 'content' | 'tags'>): string[] {
  if (!content.includes('@')) return [];
  const people = tags.filter(([name]) => name === 'p' || name === 'mention').map((tag) => tag[1]?.toLowerCase());
  return [...new Set(people.filter(isHex64))];
}

/** `people` in the order of their tags. */
export function buildTextMentionIndex(
  people: Iterable<readonly [pubkey: string, profile: NamedProfile | undefined]>,
): TextMentionIndex {
  const byName = new Map<string, string>();
  for (const [pubkey, profile] of people) {
    for (const name of namesOf(profile)) if (!byName.has(name)) byName.set(name, pubkey);
  }
  if (byName.size === 0) return EMPTY_MENTION_INDEX;
  const names = [...byName.keys()].sort((a, b) => b.length - a.length).map(escapePattern);
  const regex = new RegExp(`(?<![A-Za-z0-9_@./])@(${names.join('|')})(?=[\\s,;.!?:)\\]}"']|$)`, 'giu');
  return { byName, regex };
}

/** Marks the mentions in a message and in what it quotes. */
export function applyTextMentions(tokens: readonly MessageToken[], index: TextMentionIndex): readonly MessageToken[] {
  if (!index.regex) return tokens;
  return tokens.flatMap((token) => {
    if (token.type === 'text') return splitTextMentions(token.value, index);
    return token.type === 'quote' ? { ...token, tokens: applyTextMentions(token.tokens, index) } : token;
  });
}

export function splitTextMentions(text: string, { byName, regex }: TextMentionIndex): MessageToken[] {
  const tokens: MessageToken[] = [];
  let at = 0;
  for (const { 0: raw, 1: name = '', index } of regex ? text.matchAll(regex) : []) {
    const pubkey = byName.get(name.toLowerCase());
    if (!pubkey) continue;
    if (index > at) tokens.push({ type: 'text', value: text.slice(at, index) });
    tokens.push({ type: 'text-mention', pubkey, raw });
    at = index + raw.length;
  }
  if (at < text.length) tokens.push({ type: 'text', value: text.slice(at) });
  return tokens;
}

function namesOf(profile: NamedProfile | undefined): string[] {
  const { display_name: displayName = '', name = '', nip05 = '' } = profile ?? {};
  const address = nip05.startsWith('_@') ? nip05.slice(2) : (nip05.split('@', 1)[0] ?? '');
  return [displayName, name, address].map((text) => text.trim().toLowerCase()).filter(Boolean);
}
