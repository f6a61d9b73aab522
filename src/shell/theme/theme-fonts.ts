// The fonts of themes: those from the catalog, and files uploaded by theme authors.
import type { CustomTheme, ThemeFont } from '#src/core/config/app-config.ts';
import { policyMediaUrl, type MediaPolicy } from '#src/core/media/media-policy.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { styleElement } from './document-theme.ts';
import { findCatalogFont } from './font-catalog.ts';

const FALLBACK_FONTS = 'system-ui, sans-serif';

const addedUrls = new Set<string>();
const uploadedNames = new Map<string, string>();

/** Removes all characters that could end the CSS rule into which the name is inserted. */
const sanitizeFontFamily = (family: string): string => family.replaceAll(/[^\p{L}\p{N} _\-'.]/gu, '');

/** Adds a font face for the file at `url`, once per file. */
function ensureFontFace(family: string, url: string): void {
  const source = sanitizeUrl(url);
  if (!source || addedUrls.has(url)) return;
  addedUrls.add(url);
  const name = sanitizeFontFamily(family);
  styleElement('theme-font-faces').append(
    `@font-face{font-family:"${name}";src:url(${JSON.stringify(source)});font-display:swap}\n`,
  );
}

/** Uploaded files can have any name, including that of another font, so each gets a generated one. */
function uploadedFontFaceName(url: string): string {
  const name = uploadedNames.get(url) ?? `ostrel-uploaded-font-${uploadedNames.size + 1}`;
  uploadedNames.set(url, name);
  return name;
}

export interface ThemeFontOptions {
  /** The theme is the user's own. Uploaded files are only loaded for these. */
  readonly ownFont: boolean;
  readonly policy: MediaPolicy;
}

/** The font family for the whole page; `undefined` for the default one. */
export function themeFontFamily(
  font: ThemeFont | undefined,
  { ownFont, policy }: ThemeFontOptions,
): string | undefined {
  if (!font?.family) return undefined;
  return catalogFontFamily(font.family) ?? (ownFont && font.url ? uploadedFontFamily(font.url, policy) : undefined);
}

/** The font families for a card or editor that previews the theme. */
export function themeFontFamilyCss(font: ThemeFont | undefined, policy: MediaPolicy): string | undefined {
  if (!font?.family) return undefined;
  const family = font.url ? uploadedFontFamily(font.url, policy) : catalogFontFamily(font.family);
  return family && `${family}, ${FALLBACK_FONTS}`;
}

/**
 * The font that the user may adopt in their own theme. Excludes files uploaded by the author of the theme that it is
 * based on.
 */
export function ownFontChoice(font: ThemeFont, theme: CustomTheme): ThemeFont | undefined {
  if (!font.url || !theme.source || findCatalogFont(font.family)) return font;
  return font.url === theme.font?.url || font.url === theme.titleFont?.url ? undefined : font;
}

function catalogFontFamily(family: string): string | undefined {
  const font = findCatalogFont(family);
  if (!font) return undefined;
  ensureFontFace(font.family, font.url);
  return `"${sanitizeFontFamily(font.family)}"`;
}

function uploadedFontFamily(url: string, policy: MediaPolicy): string | undefined {
  const source = sanitizeUrl(policyMediaUrl(url, policy));
  if (!source) return undefined;
  const name = uploadedFontFaceName(source);
  ensureFontFace(name, source);
  return `"${name}"`;
}
