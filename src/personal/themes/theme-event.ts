// Themes as public events: definitions that anyone can find and use (kind 36767), and the theme that a profile shows to
// its visitors (kind 16767).
import type { CustomTheme, ThemeBackground, ThemeColors, ThemeFont, ThemeSource } from '#src/core/config/app-config.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { isNostrId, parseAddressCoordinate } from '#src/core/nostr/nip19.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { translate } from '#src/i18n/translate.ts';
import { hexToHsl, hslToHex, isHexColor } from '#src/shell/theme/colors.ts';
import { slugWithSuffix } from '../links/slug.ts';

export const THEME_DEFINITION_KIND = 36_767;
export const ACTIVE_THEME_KIND = 16_767;

export interface ThemeDefinition extends CustomTheme {
  /** Empty when the event has none. */
  readonly identifier: string;
  readonly title: string;
  readonly description?: string;
}

export interface ThemeTemplate {
  readonly kind: number;
  readonly content: string;
  readonly tags: string[][];
}

export interface ThemeToPublish extends CustomTheme {
  readonly description?: string | undefined;
}

type ThemeEvent = Pick<Rumor, 'kind' | 'pubkey' | 'tags'>;
type Tags = readonly (readonly string[])[];

const UNTITLED = { id: 'themeEvent.untitled', defaultMessage: 'Untitled theme' };
const ROLES = ['background', 'text', 'primary'] as const;

/** Undefined if the event isn't a theme. Invalid fonts and backgrounds are left out. */
export function parseThemeEvent(event: ThemeEvent): ThemeDefinition | undefined {
  if (event.kind !== THEME_DEFINITION_KIND && event.kind !== ACTIVE_THEME_KIND) return undefined;
  const { tags } = event;
  const colors = readColors(tags);
  if (!colors) return undefined;
  const identifier = valueOf(tags, 'd');
  const description = valueOf(tags, 'description');
  const fonts = tags.filter(([name, family]) => name === 'f' && family);
  const font = readFont(fonts.find(([, , , use]) => use !== 'title'));
  const titleFont = readFont(fonts.find(([, , , use]) => use === 'title'));
  const background = readBackground(tags.find(([name]) => name === 'bg'));
  const source = themeSourceOf(event);
  return {
    identifier,
    title: valueOf(tags, 'title') || identifier || translate(UNTITLED),
    colors,
    ...(description && { description }),
    ...(font && { font }),
    ...(titleFont && { titleFont }),
    ...(background && { background }),
    ...(source && { source }),
  };
}

/** The theme that this one is a copy of. */
function themeSourceOf({ pubkey: author, tags }: ThemeEvent): ThemeSource | undefined {
  const theme = tags
    .flatMap(([name, value]) => (name === 'a' ? [parseAddressCoordinate(value)] : []))
    .find((address) => address?.kind === THEME_DEFINITION_KIND && address.identifier);
  const pubkey = theme?.pubkey ?? valueOf(tags, 'p');
  if (!isNostrId(pubkey) || pubkey === author) return undefined;
  return { pubkey, ...(theme && { identifier: theme.identifier }) };
}

/**
 * The source to store when a user (`taker`) saves this theme. Uploaded fonts load only in the user's own themes, and
 * anyone could claim that their theme comes from that very user.
 */
export function sourceForTaker(
  { pubkey }: Pick<ThemeEvent, 'pubkey'>,
  { identifier, source }: ThemeDefinition,
  taker: string | undefined,
): ThemeSource {
  if (source && source.pubkey !== taker) return source;
  return { pubkey, ...(identifier && { identifier }) };
}

/** The parts that the app applies and stores. */
export const customThemeFrom = (
  { title, colors, font, titleFont, background, source: own }: ThemeDefinition,
  source: ThemeSource | undefined = own,
): CustomTheme => ({
  title,
  colors,
  ...(font && { font }),
  ...(titleFont && { titleFont }),
  ...(background && { background }),
  ...(source && { source }),
});

/** A new definition, or the next edition of the one with this identifier. */
export function buildThemeDefinition(theme: ThemeToPublish, identifier = ''): ThemeTemplate {
  const title = theme.title?.trim() || 'My theme';
  const tags = [
    ['d', identifier.trim() || slugWithSuffix(title, 'theme', 6)],
    ['title', title],
    ...styleTags(theme),
    ['alt', `Custom theme: ${title}`],
    ['t', 'theme'],
    ...sourceTags(theme.source),
    ...(theme.description ? [['description', theme.description]] : []),
  ];
  return { kind: THEME_DEFINITION_KIND, content: '', tags };
}

/** The theme that the profile shows from now on. Undefined removes it. */
export function buildActiveTheme(theme: ThemeToPublish | undefined): ThemeTemplate {
  const tags = theme && [
    ...styleTags(theme),
    ['alt', 'Active profile theme'],
    ...(theme.title ? [['title', theme.title]] : []),
    ...(theme.description ? [['description', theme.description]] : []),
    ...sourceTags(theme.source),
  ];
  return { kind: ACTIVE_THEME_KIND, content: '', tags: tags ?? [] };
}

/** Asks relays to delete a definition (NIP-09). */
export const buildThemeDeletion = (
  { id, pubkey }: Pick<Rumor, 'id' | 'pubkey'>,
  identifier: string,
): ThemeTemplate => ({
  kind: 5,
  content: '',
  tags: [
    ['e', id],
    ['a', `${THEME_DEFINITION_KIND}:${pubkey}:${identifier}`],
    ['k', String(THEME_DEFINITION_KIND)],
  ],
});

const valueOf = (tags: Tags, wanted: string): string => tags.find(([name]) => name === wanted)?.[1] ?? '';

/** If a role has several colours, the last one counts. */
function readColors(tags: Tags): ThemeColors | undefined {
  const found = new Map(tags.flatMap(([name, color, role]) => (name === 'c' && color && role ? [[role, color]] : [])));
  const [background, text, primary] = ROLES.map((role) => {
    const color = found.get(role) ?? '';
    return isHexColor(color) ? hexToHsl(color) : undefined;
  });
  return background && text && primary ? { background, text, primary } : undefined;
}

function readFont([, family, address]: readonly string[] = []): ThemeFont | undefined {
  if (!family) return undefined;
  const url = sanitizeUrl(address);
  return { family, ...(url && { url }) };
}

function readBackground([, ...items]: readonly string[] = []): ThemeBackground | undefined {
  const fields = new Map(
    items.flatMap((item) => {
      const space = item.indexOf(' ');
      return space < 0 ? [] : [[item.slice(0, space), item.slice(space + 1)]];
    }),
  );
  const url = sanitizeUrl(fields.get('url'));
  if (!url) return undefined;
  const [mode, mimeType, dimensions, blurhash] = ['mode', 'm', 'dim', 'blurhash'].map((key) => fields.get(key));
  return {
    url,
    ...((mode === 'cover' || mode === 'tile') && { mode }),
    ...(mimeType && { mimeType }),
    ...(dimensions && { dimensions }),
    ...(blurhash && { blurhash }),
  };
}

function styleTags({ colors, font, titleFont, background }: CustomTheme): string[][] {
  return [
    ...ROLES.map((role) => ['c', hslToHex(colors[role]), role]),
    ...fontTags(font, 'body'),
    ...fontTags(titleFont, 'title'),
    ...(background?.url ? [backgroundTag(background)] : []),
  ];
}

const fontTags = (font: ThemeFont | undefined, use: 'body' | 'title'): string[][] =>
  font?.family ? [['f', font.family, font.url ?? '', use]] : [];

function backgroundTag({ url, mode, mimeType, dimensions, blurhash }: ThemeBackground): string[] {
  const items = Object.entries({ url, mode, m: mimeType, dim: dimensions, blurhash });
  return ['bg', ...items.flatMap(([key, value]) => (value ? [`${key} ${value}`] : []))];
}

function sourceTags(source: ThemeSource | undefined): string[][] {
  if (!source) return [];
  const { pubkey, identifier } = source;
  return [...(identifier ? [['a', `${THEME_DEFINITION_KIND}:${pubkey}:${identifier}`]] : []), ['p', pubkey]];
}
