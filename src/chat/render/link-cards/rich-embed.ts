/** The content of a link preview. */
export interface RichEmbed {
  readonly provider?: string | undefined;
  /** Set if the page describes itself, since it can claim any name as its provider. */
  readonly host?: string | undefined;
  readonly author?: { readonly name: string; readonly icon?: string | undefined } | undefined;
  readonly title?: string | undefined;
  readonly description?: string | undefined;
  /** Short facts, such as the number of likes. */
  readonly fields?: readonly EmbedField[] | undefined;
  readonly images: readonly RichEmbedImage[];
  readonly footer?: { readonly text: string; readonly timestamp?: number | undefined } | undefined;
}

export interface EmbedField {
  readonly name: string;
  readonly value: string;
}

export interface RichEmbedImage {
  readonly thumb: string;
  /** The full-size image. */
  readonly full?: string | undefined;
  readonly width?: number | undefined;
  readonly height?: number | undefined;
}

/**
 * Returns the request to a site for one of its pages, or `undefined` for pages of other sites. The request resolves to
 * `null` if it fails.
 */
export type FindEmbed = (url: URL) => ((signal: AbortSignal) => Promise<RichEmbed | null>) | undefined;
