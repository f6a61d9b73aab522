/** What a card says of a web page. */
export interface RichEmbed {
  readonly provider?: string | undefined;
  readonly author?: { readonly name: string; readonly icon?: string | undefined } | undefined;
  readonly title?: string | undefined;
  readonly description?: string | undefined;
  /** Small facts, such as how many people like it. */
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
  /** The large one. */
  readonly full?: string | undefined;
  readonly width?: number | undefined;
  readonly height?: number | undefined;
}

/** How to ask a site about one of its pages; nothing for the pages of others. Null stands for whatever it answers badly. */
export type FindEmbed = (url: URL) => ((signal: AbortSignal) => Promise<RichEmbed | null>) | undefined;
