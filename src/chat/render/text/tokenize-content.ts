// Parses the text of a message into a flat list of tokens for rendering. Never throws: malformed input remains text.
import { imetaFromTagPairs, parseImetaTags, type ImetaInfo } from '#src/core/profiles/imeta.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { attachmentToken, isSpecificType } from './attachment-tokens.ts';
import { withoutDirectionOverrides } from './direction-overrides.ts';
import { fitTokens } from './fit-tokens.ts';
import { arePublicSuffixesLoaded, countUnsureAnswers } from './markdown/icann-domain.ts';
import { newMathBudget } from './markdown/math.ts';
import { parseMarkdownBlocks } from './markdown/parse-markdown-blocks.ts';
import { cacheRenderTokens, renderTokenCache } from './render-token-cache.ts';
import type { Tokenization } from './tokenization.ts';
import { tokenizeBlocks } from './tokenize-blocks.ts';
import { trimAroundBlocks } from './trim-around-blocks.ts';
import type { ContentEvent, MessageToken } from './types.ts';

/** Kinds of events whose `imeta` tags describe the media in their text. */
const IMETA_KINDS: ReadonlySet<number> = new Set([1, 9, 11, 14, 15, 1111, 1222, 1244, 1618, 1621]);
const FILE_MESSAGE_KIND = 15;

/**
 * Only messages designed to freeze the page have more pieces. The rest of such a message remains plain text. Documents
 * are parsed separately.
 */
const MAX_PIECES = 1000;

const provisional = new WeakSet<readonly MessageToken[]>();

/** Whether the full list of public suffixes has loaded since and might change these tokens. */
export const areOutdatedTokens = (tokens: readonly MessageToken[]): boolean =>
  arePublicSuffixesLoaded() && provisional.has(tokens);

/**
 * Returns the same array while the text is unchanged. `contentOverride` replaces the event's content;
 * `documentMarkdown` supports more heading levels; `stripTracking` removes tracking parameters from links.
 */
export function tokenizeContent(
  event: ContentEvent,
  contentOverride: string | undefined,
  documentMarkdown: boolean,
  stripTracking: boolean,
): readonly MessageToken[] {
  const content = contentOverride ?? event.content;
  const key = `${documentMarkdown ? 'doc' : 'msg'}:${stripTracking ? 'c' : 'r'}:${event.id}`;
  const cached = renderTokenCache.get(key);
  if (cached?.content === content && !areOutdatedTokens(cached.tokens)) return cached.tokens;
  const unsure = countUnsureAnswers();
  const tokens = tokenize(event, withoutDirectionOverrides(content), documentMarkdown, stripTracking);
  if (countUnsureAnswers() > unsure) provisional.add(tokens);
  return cacheRenderTokens(key, content, tokens);
}

function tokenize(
  event: ContentEvent,
  text: string,
  documentMarkdown: boolean,
  stripTracking: boolean,
): readonly MessageToken[] {
  const imeta = readAttachments(event, text);
  const state: Tokenization = {
    stripTracking,
    imeta,
    declaredTypes: declaredTypesOf(imeta),
    mathBudget: newMathBudget(),
    budget: { pieces: documentMarkdown ? Infinity : MAX_PIECES },
    invites: new Map(),
  };
  const tokens = addEventHints(tokenizeBlocks(parseMarkdownBlocks(text, documentMarkdown), state), event.tags);
  const attachments = missingAttachments(tokens, imeta);
  for (const token of attachments) tokens.push(token);
  for (const [url, hasCard] of state.invites) if (!hasCard) tokens.push({ type: 'invite-embed', url });
  const shown = trimEnds(trimAroundBlocks(tokens));
  return documentMarkdown ? shown : fitTokens(shown);
}

function readAttachments({ kind, tags }: ContentEvent, text: string): ReadonlyMap<string, ImetaInfo> {
  if (!IMETA_KINDS.has(kind)) return new Map();
  const imeta = parseImetaTags(tags);
  const url = text.trim();
  const file = kind === FILE_MESSAGE_KIND && !imeta.has(url) ? imetaFromTagPairs(url, tags) : undefined;
  return file ? imeta.set(url, file) : imeta;
}

function declaredTypesOf(imeta: ReadonlyMap<string, ImetaInfo>): ReadonlyMap<string, string> {
  const types = new Map<string, string>();
  for (const [url, { mime }] of imeta) {
    const normal = isSpecificType(mime) && sanitizeUrl(url);
    if (normal) types.set(normal, mime);
  }
  return types;
}

/** Uses quote tags (NIP-18) for the relay and author of a referenced event if the text doesn't contain them. */
function addEventHints(tokens: MessageToken[], tags: readonly (readonly string[])[]): MessageToken[] {
  if (!tokens.some(({ type }) => type === 'nevent-embed')) return tokens;
  const hints = new Map(tags.filter(([name]) => name === 'q').map((tag) => [tag[1], tag]));
  return tokens.map((token) => {
    const hint = token.type === 'nevent-embed' ? hints.get(token.eventId) : undefined;
    if (!hint || token.type !== 'nevent-embed') return token;
    const [, , relay, author] = hint;
    const relays = token.relays?.length || !relay ? token.relays : [relay];
    return { ...token, relays, author: token.author ?? (author || undefined) };
  });
}

/** Attachments that the text doesn't mention are added below it, in the order of their tags. */
function missingAttachments(tokens: readonly MessageToken[], imeta: ReadonlyMap<string, ImetaInfo>): MessageToken[] {
  if (imeta.size === 0) return [];
  const shown = new Set(
    tokens.map((token) =>
      token.type === 'image-embed' || token.type === 'media-embed' || token.type === 'file-embed'
        ? token.url
        : undefined,
    ),
  );
  return [...imeta.values()].flatMap((info) => {
    const url = sanitizeUrl(info.url);
    if (!url || shown.has(url)) return [];
    shown.add(url);
    return attachmentToken(url, info) ?? [];
  });
}

function trimEnds(tokens: readonly MessageToken[]): MessageToken[] {
  return tokens
    .map((token, index) => {
      if (token.type !== 'text') return token;
      let { value } = token;
      if (index === 0) value = value.trimStart();
      if (index === tokens.length - 1) value = value.trimEnd();
      return value === token.value ? token : { type: 'text' as const, value };
    })
    .filter((token) => token.type !== 'text' || token.value !== '');
}
