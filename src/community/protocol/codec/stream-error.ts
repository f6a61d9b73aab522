export type StreamErrorCode =
  | 'oversize'
  | 'bad-ms'
  | 'bad-wrap-kind'
  | 'author-mismatch'
  | 'bad-wrap-signature'
  | 'decrypt'
  | 'parse'
  | 'bad-seal-kind'
  | 'bad-seal-signature'
  | 'bad-rumor-id'
  | 'binding-mismatch';

/** To a reader every code says the same: this wrap is no message of the stream, leave it out. */
export class StreamError extends Error {
  override readonly name = 'StreamError';
  readonly code: StreamErrorCode;

  constructor(code: StreamErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
