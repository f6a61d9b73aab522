export interface PreparedVideo {
  /** Nothing when what tells of place, time or camera can't be removed. */
  readonly file: File | undefined;
  /** Width, "x" and height. */
  readonly dim?: string | undefined;
  /** In seconds. */
  readonly duration?: number | undefined;
  readonly blurhash?: string | undefined;
  readonly poster?: File | undefined;
}

/** What the worker of a video posts. */
export type VideoReport =
  | { readonly type: 'progress'; readonly fraction: number }
  /** What is known before the long part begins. */
  | { readonly type: 'seen'; readonly facts: Omit<PreparedVideo, 'file'> }
  | { readonly type: 'done'; readonly video: PreparedVideo }
  | { readonly type: 'failed'; readonly reason: string };
