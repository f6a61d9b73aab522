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

/** Callers treat all codes alike: the wrap isn't a message of the stream and is skipped. */
export class StreamError extends Error {
  override readonly name = 'StreamError';
  readonly code: StreamErrorCode;

  constructor(code: StreamErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
