export interface PreparedVideo {
  /** Undefined if location, date and camera data can't be removed. */
  readonly file: File | undefined;
  /** Such as "800x600". */
  readonly dim?: string | undefined;
  /** In seconds. */
  readonly duration?: number | undefined;
  readonly blurhash?: string | undefined;
  readonly poster?: File | undefined;
}

/** Messages from the video worker. */
export type VideoReport =
  | { readonly type: 'progress'; readonly fraction: number }
  /** What is known before the long part begins. */
  | { readonly type: 'seen'; readonly facts: Omit<PreparedVideo, 'file'> }
  | { readonly type: 'done'; readonly video: PreparedVideo }
  | { readonly type: 'failed'; readonly reason: string };
