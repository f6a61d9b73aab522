// The fonts that themes bring: those of the catalog, and files that authors have uploaded.
import type { CustomTheme, ThemeFont } from '#src/core/config/app-config.ts';
import { policyMediaUrl, type MediaPolicy } from '#src/core/media/media-policy.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { styleElement } from './document-theme.ts';
import { findCatalogFont } from './font-catalog.ts';

const FALLBACK_FONTS = 'system-ui, sans-serif';

const addedUrls = new Set<string>();
const uploadedNames = new Map<string, string>();

/** What may stand in a font name; everything else could end the rule it is written into. */
const sanitizeFontFamily = (family: string): string => family.replaceAll(/[^\p{L}\p{N} _\-'.]/gu, '');

/** Lets the page use the file at `url` under this name. Each file is announced once. */
function ensureFontFace(family: string, url: string): void {
  const source = sanitizeUrl(url);
  if (!source || addedUrls.has(url)) return;
  addedUrls.add(url);
  const name = sanitizeFontFamily(family);
  styleElement('theme-font-faces').append(
    `@font-face{font-family:"${name}";src:url(${JSON.stringify(source)});font-display:swap}\n`,
  );
}

/** Uploaded files can bear any name, also that of another font, so each gets one of ours. */
function uploadedFontFaceName(url: string): string {
  const name = uploadedNames.get(url) ?? `ostrel-uploaded-font-${uploadedNames.size + 1}`;
  uploadedNames.set(url, name);
  return name;
}

export interface ThemeFontOptions {
  /** The theme is the person's own: only then are its uploaded files loaded. */
  readonly ownFont: boolean;
  readonly policy: MediaPolicy;
}

/** The family for the whole page; nothing when the page keeps its own. */
export function themeFontFamily(
  font: ThemeFont | undefined,
  { ownFont, policy }: ThemeFontOptions,
): string | undefined {
  if (!font?.family) return undefined;
  return catalogFace(font.family) ?? (ownFont && font.url ? uploadedFace(font.url, policy) : undefined);
}

/** The families for a card or an editor that shows the theme. */
export function themeFontFamilyCss(font: ThemeFont | undefined, policy: MediaPolicy): string | undefined {
  if (!font?.family) return undefined;
  const face = font.url ? uploadedFace(font.url, policy) : catalogFace(font.family);
  return face && `${face}, ${FALLBACK_FONTS}`;
}

/** The font as the person may use it in an own theme: not the uploaded file of the theme that it was taken from. */
export function ownFontChoice(font: ThemeFont, theme: CustomTheme): ThemeFont | undefined {
  if (!font.url || !theme.source || findCatalogFont(font.family)) return font;
  return font.url === theme.font?.url || font.url === theme.titleFont?.url ? undefined : font;
}

function catalogFace(family: string): string | undefined {
  const font = findCatalogFont(family);
  if (!font) return undefined;
  ensureFontFace(font.family, font.url);
  return `"${sanitizeFontFamily(font.family)}"`;
}

function uploadedFace(url: string, policy: MediaPolicy): string | undefined {
  const source = sanitizeUrl(policyMediaUrl(url, policy));
  if (!source) return undefined;
  const name = uploadedFontFaceName(source);
  ensureFontFace(name, source);
  return `"${name}"`;
}
